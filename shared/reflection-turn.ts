import type { ReflectionCitation } from './citations.ts'
import type { DayKey } from './day-key.ts'
import type { ReflectModel, ReflectReasoningEffort } from './models.ts'

export interface ReflectionTurnRequest {
  /** An id for this request, created by the window. */
  streamId: string
  reflectionId: string
  triggerUserMessageId: string
  model: ReflectModel
  reasoningEffort?: ReflectReasoningEffort
  /** Whether the AI can search the journal. */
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

/** What the AI did before it wrote the reply. It is stored with the reply. */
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

/** The complete state of a reply. The main process sends it to the page after each change. */
export interface ReflectionTurnSnapshot {
  streamId: string
  reflectionId: string
  triggerUserMessageId: string
  model: string
  reasoningEffort: string
  status: 'submitted' | 'streaming' | 'completed' | 'aborted' | 'error'
  /** The complete text of the reply. While the text is still growing, this is empty, and the text is in `activity`. */
  content: string
  citations: ReflectionCitation[]
  finishReason: string | null
  activity: ReflectionActivityItem[]
  activeTools: { id: string; name: string }[]
  startedAt: string
  completedAt: string | null
  error: ReflectionTurnError | null
  assistantMessage: PersistedAssistantMessage | null
  updatedAt: string
}

export type ReflectionTurnStart =
  | { success: true; turn: ReflectionTurnSnapshot }
  | { success: false; error: { code: 'turn_start_failed'; message: string } }

/** A preview of a part of the journal, such as a moment, that the user has linked in a message. */
export interface ReflectionContextPreview {
  content: string
  truncated: boolean
  title?: string
  date?: DayKey
}
