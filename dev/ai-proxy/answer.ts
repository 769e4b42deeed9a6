import { answerChapter } from './answers/chapter.ts'
import { answerEligibility, answerLinking, answerMoment, answerRelations } from './answers/decisions.ts'
import { answerEmbeddings } from './answers/embeddings.ts'
import { answerEnrichment } from './answers/enrichment.ts'
import { answerExtraction } from './answers/extraction.ts'
import { answerImage } from './answers/images.ts'
import { answerInvestigation } from './answers/investigation.ts'
import { answerSummary, answerTitle } from './answers/notes.ts'
import { answerReply } from './answers/reply.ts'
import { answerThreadUpdate } from './answers/thread-profiles.ts'
import type { Completion } from './completions.ts'
import type { Body, ChatBody, Kind } from './kinds.ts'

type Answer = Completion | object

/** A structured answer is what a chat completion says. */
const asJson = (write: (body: ChatBody) => object) => (body: ChatBody) => ({ content: JSON.stringify(write(body)) })

const answers: Record<Kind, (body: never) => Answer> = {
  eligibility: answerEligibility,
  linking: answerLinking,
  moment: answerMoment,
  relations: answerRelations,
  embeddings: answerEmbeddings,
  entry_extraction: asJson(answerExtraction),
  thread_update: asJson(answerThreadUpdate),
  independent_moment_enrichment: asJson(answerEnrichment),
  independent_image_analysis: asJson(answerImage),
  chapter_document_v1: asJson(answerChapter),
  investigation: answerInvestigation,
  reply: answerReply,
  summary: answerSummary,
  title: answerTitle,
}

/** Reads by rules, so that the same request always gets the same answer. All that it says comes from the text it was sent. */
export const answerByRules = (kind: Kind, body: Body) => (answers[kind] as (body: Body) => Answer)(body)
