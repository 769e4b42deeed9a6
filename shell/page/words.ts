/** Writing systems without spaces between words. Their text can't be checked word by word. */
const SCRIPTS_WITHOUT_SPACES = ['Han', 'Hiragana', 'Katakana', 'Thai', 'Lao', 'Khmer', 'Myanmar']
const LETTER = `(?!${SCRIPTS_WITHOUT_SPACES.map((script) => `\\p{Script=${script}}`).join('|')})[\\p{L}\\p{M}]`
const WORD = new RegExp(`(?:${LETTER})+(?:['’](?:${LETTER})+)*`, 'gu')

/** Matches URLs, email addresses, file names and anything with digits. These aren't checked. */
const UNCHECKED_TEXT = /[@/\\_\d]|\p{L}\.\p{L}/u

export interface Word {
  text: string
  start: number
}

export function findWords(text: string): Word[] {
  const words: Word[] = []
  for (const { 0: chunk, index: chunkStart } of text.matchAll(/\S+/g)) {
    if (UNCHECKED_TEXT.test(chunk)) continue
    for (const { 0: word, index } of chunk.matchAll(WORD)) {
      if (word.length > 1) words.push({ text: word, start: chunkStart + index })
    }
  }
  return words
}

/** Returns the word that contains or touches this position. */
export function findWordAt(text: string, position: number): Word | undefined {
  return findWords(text).find(({ text: word, start }) => start <= position && position <= start + word.length)
}
