/** Scripts that put no spaces between their words can't be checked word by word. */
const SCRIPTS_WITHOUT_SPACES = ['Han', 'Hiragana', 'Katakana', 'Thai', 'Lao', 'Khmer', 'Myanmar']
const LETTER = `(?!${SCRIPTS_WITHOUT_SPACES.map((script) => `\\p{Script=${script}}`).join('|')})[\\p{L}\\p{M}]`
const WORD = new RegExp(`(?:${LETTER})+(?:['’](?:${LETTER})+)*`, 'gu')

/** Matches addresses, file names and anything with digits. These aren't checked. */
const UNCHECKED_TEXT = /[@/\\_\d]|\p{L}\.\p{L}/u

export interface Word {
  text: string
  start: number
}

export function findWords(text: string): Word[] {
  const words: Word[] = []
  for (const chunk of text.matchAll(/\S+/g)) {
    if (UNCHECKED_TEXT.test(chunk[0])) continue
    for (const match of chunk[0].matchAll(WORD)) {
      if (match[0].length > 1) words.push({ text: match[0], start: chunk.index + match.index })
    }
  }
  return words
}

export function findWordAt(text: string, offset: number): Word | undefined {
  return findWords(text).find((word) => word.start <= offset && offset <= word.start + word.text.length)
}
