import type { Topic } from '../words/topics.ts'
import { normalizedWords, stemOf } from './text.ts'
import { findTopics } from './topics.ts'

/** A text with its words and topics. They are needed many times, but looked up only once. */
export interface AnalyzedText {
  original: string
  /** In lower case and without accents. */
  words: string[]
  /** All words with a space around each. This makes it easy to search for whole words and phrases. */
  spacedWords: string
  stems: Set<string>
  topics: Set<Topic>
}

export function analyzeText(text: string): AnalyzedText {
  const words = normalizedWords(text)
  return {
    original: text,
    words,
    spacedWords: ` ${words.join(' ')} `,
    stems: new Set(words.map(stemOf)),
    topics: new Set(Array.from(findTopics(words), ({ topic }) => topic)),
  }
}
