import { tokensOf } from '../completions.ts'
import type { EmbeddingsBody } from '../kinds.ts'
import { pursuitsIn } from '../reading/pursuits.ts'
import { stemOf, wordsOf } from '../reading/text.ts'
import { meaningsIn, silentWords } from '../words/meanings.ts'

const DIMENSIONS = 768

export function answerEmbeddings({ input }: EmbeddingsBody) {
  const tokens = tokensOf(input.join(' '))
  return {
    object: 'list',
    data: input.map((text, index) => ({ object: 'embedding', index, embedding: vectorOf(text) })),
    usage: { prompt_tokens: tokens, total_tokens: tokens },
  }
}

/**
 * Each word, and each matter that it belongs to, has two fixed places in the vector. So texts lie near each other when they
 * have words in common, and also when one says "jogging" and the other "nine kilometres".
 */
export function vectorOf(text: string): number[] {
  const vector = new Float64Array(DIMENSIONS)
  vector[0] = 0.01 // a text without words has a direction too
  const add = (key: string, weight: number) => {
    for (const salt of ['', '#']) {
      const hash = hashOf(key + salt)
      const place = hash % DIMENSIONS
      vector[place] = (vector[place] ?? 0) + ((hash >>> 20) & 1 ? weight : -weight)
    }
  }

  const words = wordsOf(text.replace(/^search_(document|query): /, ''))
  for (const word of words) if (!silentWords.has(word)) add(`word ${stemOf(word)}`, 1)
  for (const { pursuit } of pursuitsIn(words)) add(`pursuit ${pursuit.names.en ?? pursuit.names.de}`, 1.5)
  for (const [meaning, count] of counted(meaningsIn(words))) add(`meaning ${meaning}`, 1.5 * Math.sqrt(count))

  const length = Math.hypot(...vector)
  return Array.from(vector, (value) => value / length)
}

/** A word of three matters says less of each. */
function counted(finds: Iterable<{ label: string; at: number }>): Map<string, number> {
  const byPlace = new Map<number, string[]>()
  for (const { label, at } of finds) byPlace.set(at, [...(byPlace.get(at) ?? []), label])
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
