import type { ChatBody } from '../kinds.ts'
import { textOf } from '../kinds.ts'
import { feelingsIn, QUOTED } from '../reading/feelings.ts'
import { sentencesOf, wordsOf } from '../reading/text.ts'
import { writer } from '../words/feelings.ts'
import { isThought } from '../words/signs.ts'

interface FinishedMoment {
  content: string
  scope: 'all' | 'anchors'
  allowed_annotations: { thread_key: string; anchor_text: string }[]
}

/** Chooses what the writer would want to read again, and the first mention of each thread. */
export function answerEnrichment({ messages }: ChatBody) {
  const moment: FinishedMoment = JSON.parse(textOf(messages.find(({ role }) => role === 'user')))
  const quote = moment.scope === 'all' ? quoteIn(moment.content) : null
  const first = new Map(moment.allowed_annotations.toReversed().map((anchor) => [anchor.thread_key, anchor]))
  return { quotes: quote ? [quote] : [], annotations: [...first.values()].toReversed() }
}

/** A thought or a feeling of the writer's own, in a sentence of some length. Most days have none, and that is fine. */
export function quoteIn(content: string): string | null {
  let best = { worth: 3, sentence: '' }
  for (const sentence of sentencesOf(content)) {
    const words = wordsOf(sentence.replace(QUOTED, ' '))
    const isOwn = words.some((word) => writer.has(word) || word === 'my' || word === 'mein' || word === 'mon')
    const isOfLength = words.length > 6 && words.length < 33
    const worth =
      (isThought(sentence) ? 2 : 0) +
      (feelingsIn(sentence).size > 0 ? 2 : 0) +
      (isOwn ? 1 : -2) +
      (isOfLength ? 1 : -1) -
      (/["“„«「]/.test(sentence) ? 1 : 0)
    if (worth > best.worth && /^\p{L}/u.test(sentence) && content.includes(sentence)) best = { worth, sentence }
  }
  return best.sentence || null
}
