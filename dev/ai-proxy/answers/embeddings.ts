import { estimateTokens } from '../completions.ts'
import type { EmbeddingsBody } from '../kinds.ts'
import { normalizedWords, stemOf } from '../reading/text.ts'
import { findTopics } from '../reading/topics.ts'
import { findConcepts, stopWords } from '../words/concepts.ts'

const DIMENSIONS = 768

export function answerEmbeddings({ input }: EmbeddingsBody) {
  const tokens = estimateTokens(input.join(' '))
  return {
    object: 'list',
    data: input.map((text, index) => ({ object: 'embedding', index, embedding: vectorOf(text) })),
    usage: { prompt_tokens: tokens, total_tokens: tokens },
  }
}

/**
 * Turns a text into a vector, so that similar texts have similar vectors. Each word, topic and concept of the text
 * changes two fixed places in the vector. Texts are therefore similar if they share words, but also if one says
 * "jogging" and the other "nine kilometres".
 */
export function vectorOf(text: string): number[] {
  const vector = new Float64Array(DIMENSIONS)
  vector[0] = 0.01 // avoids a division by zero for a text without words
  const add = (key: string, weight: number) => {
    for (const salt of ['', '#']) {
      const hash = hashOf(key + salt)
      const place = hash % DIMENSIONS
      vector[place] = (vector[place] ?? 0) + ((hash >>> 20) & 1 ? weight : -weight)
    }
  }

  const words = normalizedWords(text.replace(/^search_(document|query): /, ''))
  for (const word of words) if (!stopWords.has(word)) add(`word ${stemOf(word)}`, 1)
  for (const { topic: pursuit } of findTopics(words)) add(`pursuit ${pursuit.names.en ?? pursuit.names.de}`, 1.5)
  for (const [meaning, count] of counted(findConcepts(words))) add(`meaning ${meaning}`, 1.5 * Math.sqrt(count))

  const length = Math.hypot(...vector)
  return Array.from(vector, (value) => value / length)
}

/**
 * Counts how often each label was found. A word with several labels is shared equally between them: with three labels,
 * each gets a third.
 */
function counted(finds: Iterable<{ label: string; wordIndex: number }>): Map<string, number> {
  const byPlace = new Map<number, string[]>()
  for (const { label, wordIndex } of finds) byPlace.set(wordIndex, [...(byPlace.get(wordIndex) ?? []), label])
  const counts = new Map<string, number>()
  for (const labels of byPlace.values()) {
    for (const label of labels) counts.set(label, (counts.get(label) ?? 0) + 1 / labels.length)
  }
  return counts
}

function hashOf(text: string): number {
  let hash = 2166136261
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619)
  hash = Math.imul(hash ^ (hash >>> 15), 0x85ebca6b)
  return (hash ^ (hash >>> 13)) >>> 0
}
