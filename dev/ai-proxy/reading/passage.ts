import { type Pursuit, pursuits } from '../words/pursuits.ts'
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
  const found = new Set<Pursuit>()
  for (const { label } of pursuits.find(words)) if (label) found.add(label)
  return { text, words, line: ` ${words.join(' ')} `, stems: new Set(words.map(stemOf)), pursuits: found }
}
