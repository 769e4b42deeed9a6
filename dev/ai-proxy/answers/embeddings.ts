import { estimateTokens } from '../completions.ts'
import { normalizedWords, stemOf } from '../reading/text.ts'
import { findTopics } from '../reading/topics.ts'
import type { EmbeddingsBody } from '../requests.ts'
import { findConcepts, stopWords } from '../words/concepts.ts'

const DIMENSIONS = 768
const WORD_WEIGHT = 1
/** The weight of topics and concepts, which say more about a text than its single words. */
const MEANING_WEIGHT = 1.5

export function answerEmbeddings({ input }: EmbeddingsBody) {
  const tokens = estimateTokens(input.join(' '))
  return {
    object: 'list',
    data: input.map((text, index) => ({ object: 'embedding', index, embedding: embedText(text) })),
    usage: { prompt_tokens: tokens, total_tokens: tokens },
  }
}

/**
 * Turns a text into a vector, so that similar texts have similar vectors. Each word, topic and concept of the text
 * changes two fixed places in the vector. Texts are therefore similar if they share words, but also if one says
 * "jogging" and the other "nine kilometres".
 */
export function embedText(text: string): number[] {
  const vector = new Float64Array(DIMENSIONS)
  vector[0] = 0.01 // avoids a division by zero for a text without words

  // Never change "word", "pursuit" and "meaning" below. The vectors depend on them, and new vectors must match those
  // that the journal has already stored.
  const words = normalizedWords(text.replace(/^search_(document|query): /, ''))
  for (const word of words) if (!stopWords.has(word)) addFeature(vector, `word ${stemOf(word)}`, WORD_WEIGHT)
  for (const { topic } of findTopics(words)) {
    addFeature(vector, `pursuit ${topic.names.en ?? topic.names.de}`, MEANING_WEIGHT)
  }
  for (const [concept, count] of sumLabelShares(findConcepts(words))) {
    addFeature(vector, `meaning ${concept}`, MEANING_WEIGHT * Math.sqrt(count))
  }

  const vectorLength = Math.hypot(...vector)
  return Array.from(vector, (value) => value / vectorLength)
}

/** Adds or subtracts a weight at two positions of the vector. The key alone determines the positions and the sign. */
function addFeature(vector: Float64Array, key: string, weight: number): void {
  const secondKey = `${key}#`
  for (const hash of [hashText(key), hashText(secondKey)]) {
    const place = hash % DIMENSIONS
    const randomBit = (hash >>> 20) & 1
    const change = randomBit === 1 ? weight : -weight
    vector[place] = (vector[place] ?? 0) + change
  }
}

/**
 * Returns how often each label was found. A word with several labels is shared equally between them: with three labels,
 * each gets a third.
 */
function sumLabelShares(matches: Iterable<{ label: string; wordIndex: number }>): Map<string, number> {
  const labelsByWord = new Map<number, string[]>()
  for (const { label, wordIndex } of matches) {
    labelsByWord.set(wordIndex, [...(labelsByWord.get(wordIndex) ?? []), label])
  }
  const sums = new Map<string, number>()
  for (const labels of labelsByWord.values()) {
    const share = 1 / labels.length
    for (const label of labels) sums.set(label, (sums.get(label) ?? 0) + share)
  }
  return sums
}

const FNV_OFFSET = 2166136261
const FNV_PRIME = 16777619
const MURMUR_FACTOR = 0x85ebca6b

/** Returns a 32-bit FNV-1a hash. The last two lines mix its bits, so that similar texts get very different hashes. */
function hashText(text: string): number {
  let hash = FNV_OFFSET
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME)
  hash = Math.imul(hash ^ (hash >>> 15), MURMUR_FACTOR)
  return (hash ^ (hash >>> 13)) >>> 0
}
