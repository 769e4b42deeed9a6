import type { ChatCompletionRequest, ChatMessage } from '#services/ai/chat-types.ts'
import type { DecisionQuestion } from '#services/ai/decisions.ts'

/** What a request asks the AI service to do. Tests use these names to choose which requests should fail. */
export type RequestKind =
  | 'eligibility'
  | 'linking'
  | 'moment'
  | 'relations'
  | 'embeddings'
  | 'entry_extraction'
  | 'thread_update'
  | 'independent_moment_enrichment'
  | 'independent_image_analysis'
  | 'chapter_document_v1'
  | 'investigation'
  | 'reply'
  | 'summary'
  | 'title'

const JSON_REQUEST_KINDS: readonly string[] = [
  'entry_extraction',
  'thread_update',
  'independent_moment_enrichment',
  'independent_image_analysis',
  'chapter_document_v1',
] satisfies RequestKind[]

export interface DecisionsBody {
  model: string
  input: string
  questions: DecisionQuestion[]
}

export interface EmbeddingsBody {
  model: string
  input: string[]
}

export type ChatBody = ChatCompletionRequest & { model: string }

export type RequestBody = DecisionsBody | EmbeddingsBody | ChatBody

/**
 * Thrown if the service doesn't know what a request asks for. The message describes the form of the request, and never
 * quotes the journal.
 */
export class UnknownRequestError extends Error {
  constructor(description: string) {
    super(`The local AI service doesn't know ${description}`)
    this.name = 'UnknownRequestError'
  }
}

export function getRequestKind(path: string, body: RequestBody): RequestKind {
  if (path === '/v1/embeddings') return 'embeddings'
  if (path === '/v1/decisions') return getDecisionRequestKind((body as DecisionsBody).questions)
  if (path === '/v1/chat/completions') return getChatRequestKind(body as ChatBody)
  throw new UnknownRequestError(`the address ${path}`)
}

function getDecisionRequestKind(questions: DecisionQuestion[]): RequestKind {
  const name = questions[0]?.name ?? ''
  if (name === 'eligible') return 'eligibility'
  if (/^T\d+$/.test(name)) return 'linking'
  if (/^T\d+_/.test(name)) return 'relations'
  if (name === 'significance' || name.startsWith('emotion_')) return 'moment'
  throw new UnknownRequestError(`the decision "${name}"`)
}

function getChatRequestKind(body: ChatBody): RequestKind {
  const schemaName = body.response_format?.json_schema?.name
  if (schemaName !== undefined) {
    if (JSON_REQUEST_KINDS.includes(schemaName)) return schemaName as RequestKind
    throw new UnknownRequestError(`the answer form "${schemaName}"`)
  }
  if (hasTool(body, 'submit_thread_plan')) return 'investigation'
  const userText = lastUserText(body)
  if (/^## (Turns to summarize|Existing summary)\b/.test(userText)) return 'summary'
  // A request for a title contains a transcript that begins with "User: ". A user's own message may begin in the same
  // way, but the reply to it is streamed.
  if (/^User: /.test(userText) && !body.stream) return 'title'
  return 'reply'
}

export const hasTool = ({ tools = [] }: ChatBody, name: string) => tools.some((tool) => tool.function.name === name)

export const firstUserText = ({ messages }: ChatBody) => messageText(messages.find(({ role }) => role === 'user'))
export const lastUserText = ({ messages }: ChatBody) => messageText(messages.findLast(({ role }) => role === 'user'))

export function messageText(message: ChatMessage | undefined): string {
  const content = message?.content ?? ''
  if (typeof content === 'string') return content
  return content.map((part) => (part.type === 'text' ? part.text : '')).join('\n')
}
