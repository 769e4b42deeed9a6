import type { ChatBody } from '../kinds.ts'
import { messageText } from '../kinds.ts'
import { findFeelings, QUOTATION } from '../reading/feelings.ts'
import { normalizedWords, splitIntoSentences } from '../reading/text.ts'
import { expressesThought } from '../words/event-tags.ts'
import { writerPronouns } from '../words/feelings.ts'

interface FinishedMoment {
  content: string
  scope: 'all' | 'anchors'
  allowed_annotations: { thread_key: string; anchor_text: string }[]
}

/** Chooses a quote from a moment, and the first mention of each thread to be linked. */
export function answerEnrichment({ messages }: ChatBody) {
  const moment: FinishedMoment = JSON.parse(messageText(messages.find(({ role }) => role === 'user')))
  const quote = moment.scope === 'all' ? quoteIn(moment.content) : null
  const first = new Map(moment.allowed_annotations.toReversed().map((anchor) => [anchor.thread_key, anchor]))
  return { quotes: quote ? [quote] : [], annotations: [...first.values()].toReversed() }
}

/**
 * Returns the sentence that best expresses a thought or feeling of the writer. Most texts have none, and then it
 * returns null.
 */
export function quoteIn(content: string): string | null {
  let best = { worth: 3, sentence: '' }
  for (const sentence of splitIntoSentences(content)) {
    const words = normalizedWords(sentence.replace(QUOTATION, ' '))
    const isOwn = words.some((word) => writerPronouns.has(word) || word === 'my' || word === 'mein' || word === 'mon')
    const isOfLength = words.length > 6 && words.length < 33
    const worth =
      (expressesThought(sentence) ? 2 : 0) +
      (findFeelings(sentence).size > 0 ? 2 : 0) +
      (isOwn ? 1 : -2) +
      (isOfLength ? 1 : -1) -
      (/["“„«「]/.test(sentence) ? 1 : 0)
    if (worth > best.worth && /^\p{L}/u.test(sentence) && content.includes(sentence)) best = { worth, sentence }
  }
  return best.sentence || null
}
