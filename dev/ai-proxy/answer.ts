import { answerEmbeddings } from './answers/embeddings.ts'
import type { Completion } from './completions.ts'
import { type Body, type DecisionsBody, type EmbeddingsBody, type Kind, UnknownKind } from './kinds.ts'
import { wordsOf } from './reading/text.ts'

/** Reads by rules, so that the same request always gets the same answer. All that it says comes from the text it was sent. */
export function answerByRules(kind: Kind, body: Body): Completion | object {
  if (kind === 'embeddings') return answerEmbeddings(body as EmbeddingsBody)
  if (kind === 'eligibility') {
    const { input } = body as DecisionsBody
    return { answers: [{ name: 'eligible', type: 'predicate', probability: wordsOf(input).length > 1 ? 0.95 : 0.05 }] }
  }
  throw new UnknownKind(`how to answer "${kind}" yet`)
}
