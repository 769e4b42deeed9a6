import { tokensOf } from '../completions.ts'
import type { EmbeddingsBody } from '../kinds.ts'
import { wordsOf } from '../reading/text.ts'

const DIMENSIONS = 768

export function answerEmbeddings({ input }: EmbeddingsBody) {
  const tokens = tokensOf(input.join(' '))
  return {
    object: 'list',
    data: input.map((text, index) => ({ object: 'embedding', index, embedding: vectorOf(text) })),
    usage: { prompt_tokens: tokens, total_tokens: tokens },
  }
}

/** Each word has two fixed places in the vector, so that texts with words in common lie near each other. */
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
  for (const word of wordsOf(text.replace(/^search_(document|query): /, ''))) add(word, 1)
  const length = Math.hypot(...vector)
  return Array.from(vector, (value) => value / length)
}

function hashOf(text: string): number {
  let hash = 2166136261
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619)
  hash = Math.imul(hash ^ (hash >>> 15), 0x85ebca6b)
  return (hash ^ (hash >>> 13)) >>> 0
}
