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
import { type Body, type ChatBody, type DecisionsBody, type EmbeddingsBody, type Kind, UnknownKind } from './kinds.ts'

const decisions: Partial<Record<Kind, (body: DecisionsBody) => object>> = {
  eligibility: answerEligibility,
  linking: answerLinking,
  moment: answerMoment,
  relations: answerRelations,
}

/** What goes out as the JSON content of a chat completion. */
const structured: Partial<Record<Kind, (body: ChatBody) => object>> = {
  entry_extraction: answerExtraction,
  thread_update: answerThreadUpdate,
  independent_moment_enrichment: answerEnrichment,
  independent_image_analysis: answerImage,
}

const spoken: Partial<Record<Kind, (body: ChatBody) => Completion>> = {
  investigation: answerInvestigation,
  reply: answerReply,
  summary: answerSummary,
  title: answerTitle,
}

/** Reads by rules, so that the same request always gets the same answer. All that it says comes from the text it was sent. */
export function answerByRules(kind: Kind, body: Body): Completion | object {
  const decide = decisions[kind]
  if (decide) return decide(body as DecisionsBody)
  if (kind === 'embeddings') return answerEmbeddings(body as EmbeddingsBody)
  const write = structured[kind]
  if (write) return { content: JSON.stringify(write(body as ChatBody)) }
  const say = spoken[kind]
  if (say) return say(body as ChatBody)
  throw new UnknownKind(`how to answer "${kind}" yet`)
}
