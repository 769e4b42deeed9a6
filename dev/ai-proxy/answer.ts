import { answerChapter } from './answers/chapter.ts'
import { answerSummary, answerTitle } from './answers/chat-title-and-summary.ts'
import { answerEligibility, answerLinking, answerMoment, answerRelations } from './answers/decisions.ts'
import { answerEmbeddings } from './answers/embeddings.ts'
import { answerEnrichment } from './answers/enrichment.ts'
import { answerExtraction } from './answers/extraction.ts'
import { answerImage } from './answers/images.ts'
import { answerInvestigation } from './answers/investigation.ts'
import { answerReply } from './answers/reply.ts'
import { answerThreadUpdate } from './answers/thread-profiles.ts'
import type { Completion } from './completions.ts'
import type { ChatBody, RequestBody, RequestKind } from './requests.ts'

type Answer = Completion | object

/** Wraps a function so that its result becomes the JSON text of a chat completion. */
const asJsonCompletion = (createAnswer: (body: ChatBody) => object) => (body: ChatBody) => ({
  content: JSON.stringify(createAnswer(body)),
})

const answerFunctions: Record<RequestKind, (body: never) => Answer> = {
  eligibility: answerEligibility,
  linking: answerLinking,
  moment: answerMoment,
  relations: answerRelations,
  embeddings: answerEmbeddings,
  entry_extraction: asJsonCompletion(answerExtraction),
  thread_update: asJsonCompletion(answerThreadUpdate),
  independent_moment_enrichment: asJsonCompletion(answerEnrichment),
  independent_image_analysis: asJsonCompletion(answerImage),
  chapter_document_v1: asJsonCompletion(answerChapter),
  investigation: answerInvestigation,
  reply: answerReply,
  summary: answerSummary,
  title: answerTitle,
}

/**
 * Answers a request by rules, without a language model. The same request always gets the same answer, and every
 * statement in it comes from the text of the request.
 */
export const answerByRules = (kind: RequestKind, body: RequestBody) =>
  (answerFunctions[kind] as (body: RequestBody) => Answer)(body)
