/** Scripts that put no spaces between their words can't be checked word by word. */
const UNSPACED = ['Han', 'Hiragana', 'Katakana', 'Thai', 'Lao', 'Khmer', 'Myanmar']
const LETTER = `(?!${UNSPACED.map((script) => `\\p{Script=${script}}`).join('|')})[\\p{L}\\p{M}]`
const WORD = new RegExp(`(?:${LETTER})+(?:['’](?:${LETTER})+)*`, 'gu')

/** Addresses, file names and whatever has digits in it hold no words of a language. */
const NO_WORDS = /[@/\\_\d]|\p{L}\.\p{L}/u

export interface Word {
  text: string
  start: number
}

export function wordsOf(text: string): Word[] {
  const words: Word[] = []
  for (const chunk of text.matchAll(/\S+/g)) {
    if (NO_WORDS.test(chunk[0])) continue
    for (const match of chunk[0].matchAll(WORD)) {
      if (match[0].length > 1) words.push({ text: match[0], start: chunk.index + match.index })
    }
  }
  return words
}

export function wordAt(text: string, offset: number): Word | undefined {
  return wordsOf(text).find((word) => word.start <= offset && offset <= word.start + word.text.length)
}
