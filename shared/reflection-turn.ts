import type { ReflectionCitation } from './citations.ts'
import type { DayKey } from './day-key.ts'
import type { ReflectModel, ReflectReasoningEffort } from './models.ts'

export interface ReflectionTurnRequest {
  /** Chosen by the window for this turn. */
  streamId: string
  reflectionId: string
  triggerUserMessageId: string
  model: ReflectModel
  reasoningEffort?: ReflectReasoningEffort
  /** Whether the AI may look things up in the journal. */
  enableTools?: boolean
}

export type ReflectionActivityItem =
  | { id: string; type: 'commentary'; content: string }
  | { id: string; type: 'tool'; name: string; status: 'running' | 'completed' }

export interface ReflectionTurnError {
  kind: 'generic'
  code: 'context_too_large' | 'stream_failed'
  message: string
  userMessageId: string
}

/** What a reply did before it answered, stored beside it. */
export interface ReflectionWorkLog {
  version: 1
  duration_ms: number
  items: ({ type: 'commentary'; content: string } | { type: 'tool'; name: string })[]
}

export interface PersistedAssistantMessage {
  id: string
  reflectionId: string
  role: 'assistant'
  content: string
  citations: ReflectionCitation[]
  workLog: ReflectionWorkLog | null
  model: string
  updated_at: string
}

/** One reply, whole, as it stands after each change. */
export interface ReflectionTurnSnapshot {
  streamId: string
  reflectionId: string
  triggerUserMessageId: string
  model: string
  reasoningEffort: string
  status: 'submitted' | 'streaming' | 'completed' | 'aborted' | 'error'
  /** Empty until the answer itself is complete. */
  content: string
  citations: ReflectionCitation[]
  finishReason: string | null
  activity: ReflectionActivityItem[]
  activeTools: { id: string; name: string }[]
  startedAt: string
  completedAt: string | null
  error: ReflectionTurnError | null
  /** The stored reply, once there is one. */
  assistantMessage: PersistedAssistantMessage | null
  updatedAt: string
}

export type ReflectionTurnStart =
  | { success: true; turn: ReflectionTurnSnapshot }
  | { success: false; error: { code: 'turn_start_failed'; message: string } }

/** What a link to a piece of the journal shows before it is opened. */
export interface ReflectionContextPreview {
  content: string
  truncated: boolean
  title?: string
  date?: DayKey
}
