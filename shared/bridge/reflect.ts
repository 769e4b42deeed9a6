/*
 * Types the messages around a reflection's AI turn. After a turn is started, its snapshot can be
 * requested by reflection id or received through the update notice, which carries the same type.
 */
import type { ReflectionAttention } from '../chats.ts'
import type {
  ReflectionContextPreview,
  ReflectionTurnRequest,
  ReflectionTurnSnapshot,
  ReflectionTurnStart,
} from '../reflection-turn.ts'

export interface ReflectRequests {
  'chat:context:preview': (source: { href: string; reflectionId?: string }) => ReflectionContextPreview | null
  'chat:turn:start': (turn: ReflectionTurnRequest) => ReflectionTurnStart
  'chat:turn:get': (reflectionId: string) => ReflectionTurnSnapshot | null
  /** `success` is false if no reply was being written. */
  'chat:turn:abort': (reflectionId: string) => { success: boolean }
  'chat:attention:get': (reflectionId: string) => ReflectionAttention | null
  'chat:attention:acknowledge': (answer: { reflectionId: string; assistantMessageId: string }) => {
    acknowledged: boolean
  }
}

/**
 * The attention notice has no payload, so a listener has to request 'chat:attention:get' to learn
 * the current state.
 */
export interface ReflectNotices {
  'chat:turn:update': (turn: ReflectionTurnSnapshot) => void
  'chat:attention-changed': () => void
}
