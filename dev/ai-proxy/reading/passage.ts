import type { Pursuit } from '../words/pursuits.ts'
import { pursuitsIn } from './pursuits.ts'
import { stemOf, wordsOf } from './text.ts'

/** A text read once, for whoever asks it many questions. */
export interface Passage {
  text: string
  words: string[]
  /** All words with a blank around each, so that a name can be looked for as a whole. */
  line: string
  stems: Set<string>
  pursuits: Set<Pursuit>
}

export function read(text: string): Passage {
  const words = wordsOf(text)
  const found = new Set(Array.from(pursuitsIn(words), ({ pursuit }) => pursuit))
  return { text, words, line: ` ${words.join(' ')} `, stems: new Set(words.map(stemOf)), pursuits: found }
}
