import type { ChatCompletionRequest, ChatMessage } from '#services/ai/chat-types.ts'
import type { DecisionQuestion } from '#services/ai/decisions.ts'

/** Which of the program's questions a request is. Tests name their disturbances by these words. */
export type Kind =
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

const STRUCTURED: readonly string[] = [
  'entry_extraction',
  'thread_update',
  'independent_moment_enrichment',
  'independent_image_analysis',
  'chapter_document_v1',
] satisfies Kind[]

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

export type Body = DecisionsBody | EmbeddingsBody | ChatBody

/** Nobody taught the service this kind of request. The text names no more than the request's outer form. */
export class UnknownKind extends Error {
  constructor(what: string) {
    super(`The local AI service doesn't know ${what}`)
    this.name = 'UnknownKind'
  }
}

export function kindOf(path: string, body: Body): Kind {
  if (path === '/v1/embeddings') return 'embeddings'
  if (path === '/v1/decisions') return kindOfDecisions((body as DecisionsBody).questions)
  if (path === '/v1/chat/completions') return kindOfChat(body as ChatBody)
  throw new UnknownKind(`the address ${path}`)
}

function kindOfDecisions(questions: DecisionQuestion[]): Kind {
  const name = questions[0]?.name ?? ''
  if (name === 'eligible') return 'eligibility'
  if (/^T\d+$/.test(name)) return 'linking'
  if (/^T\d+_/.test(name)) return 'relations'
  if (name === 'significance' || name.startsWith('emotion_')) return 'moment'
  throw new UnknownKind(`the decision "${name}"`)
}

function kindOfChat(body: ChatBody): Kind {
  const schema = body.response_format?.json_schema?.name
  if (schema !== undefined) {
    if (STRUCTURED.includes(schema)) return schema as Kind
    throw new UnknownKind(`the answer form "${schema}"`)
  }
  if (hasTool(body, 'submit_thread_plan')) return 'investigation'
  const said = textOf(body.messages.findLast(({ role }) => role === 'user'))
  if (/^## (Turns to summarize|Existing summary)\b/.test(said)) return 'summary'
  // A title is asked for by a transcript, which a person's own message could begin like. Only chats are streamed.
  if (/^User: /.test(said) && !body.stream) return 'title'
  return 'reply'
}

export const hasTool = ({ tools = [] }: ChatBody, name: string) => tools.some((tool) => tool.function.name === name)

export function textOf(message: ChatMessage | undefined): string {
  const content = message?.content ?? ''
  if (typeof content === 'string') return content
  return content.map((part) => (part.type === 'text' ? part.text : '')).join('\n')
}
