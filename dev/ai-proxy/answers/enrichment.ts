import { findFeelings, QUOTATION } from '../reading/feelings.ts'
import { normalizedWords, splitIntoSentences } from '../reading/text.ts'
import { type ChatBody, firstUserText } from '../requests.ts'
import { expressesThought } from '../words/event-tags.ts'
import { writerPronouns } from '../words/feelings.ts'

interface FinishedMoment {
  content: string
  scope: 'all' | 'anchors'
  allowed_annotations: Annotation[]
}

interface Annotation {
  thread_key: string
  anchor_text: string
}

/**
 * Chooses a quote from a moment. Also chooses the first mention of each thread, which the program turns into a link.
 */
export function answerEnrichment(body: ChatBody) {
  const { content, scope, allowed_annotations }: FinishedMoment = JSON.parse(firstUserText(body))
  const quote = scope === 'all' ? findQuote(content) : null
  // Go from the last annotation to the first, so that the first mention of each thread replaces the later ones.
  const firstMentions = new Map<string, Annotation>()
  for (const annotation of allowed_annotations.toReversed()) firstMentions.set(annotation.thread_key, annotation)
  return { quotes: quote ? [quote] : [], annotations: [...firstMentions.values()].toReversed() }
}

const MIN_QUOTE_SCORE = 4

/**
 * Returns the sentence that best expresses a thought or feeling of the writer. Returns null if there is no such
 * sentence, as in most texts.
 */
export function findQuote(content: string): string | null {
  let bestSentence: string | null = null
  let bestScore = MIN_QUOTE_SCORE - 1
  for (const sentence of splitIntoSentences(content)) {
    const score = scoreQuote(sentence)
    const canBeQuoted = /^\p{L}/u.test(sentence) && content.includes(sentence)
    if (score > bestScore && canBeQuoted) {
      bestScore = score
      bestSentence = sentence
    }
  }
  return bestSentence
}

function scoreQuote(sentence: string): number {
  const words = normalizedWords(sentence.replace(QUOTATION, ' '))
  const isAboutWriter = words.some((word) => writerPronouns.has(word) || ['my', 'mein', 'mon'].includes(word))
  const hasGoodLength = words.length > 6 && words.length < 33
  const hasQuotation = /["“„«「]/.test(sentence)
  let score = isAboutWriter ? 1 : -2
  score += hasGoodLength ? 1 : -1
  if (expressesThought(sentence)) score += 2
  if (findFeelings(sentence).size > 0) score += 2
  if (hasQuotation) score -= 1
  return score
}
