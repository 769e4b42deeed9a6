/** Sentences and words, in whatever script somebody writes. */

const SENTENCES = new Intl.Segmenter('en', { granularity: 'sentence' })
const WORDS = new Intl.Segmenter('zh', { granularity: 'word' })
/** Written without blanks between the words. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/u
const ABBREVIATED = /(^|[\s(])(Mrs?|Ms|Dr|Prof|St|Hr|Fr|Mme|M|\p{Lu}|z\.B|e\.g|i\.e|ca|vs|No|Nr)\.$/u

/** The segmenter takes "Dr." for the end of a sentence; such pieces are joined to the next. */
export function sentencesOf(text: string): string[] {
  const sentences: string[] = []
  let begun = ''
  for (const { segment } of SENTENCES.segment(text)) {
    begun += segment
    if (ABBREVIATED.test(begun.trimEnd()) && !/\n\s*$/.test(begun)) continue
    if (begun.trim()) sentences.push(begun.trim())
    begun = ''
  }
  if (begun.trim()) sentences.push(begun.trim())
  return sentences
}

/** Lower case and without accents, so that "Café" and "cafe" are one word. */
export const folded = (text: string) => text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase()

export function wordsOf(text: string): string[] {
  const words = folded(text).match(/[\p{L}\p{N}]+/gu) ?? []
  if (!UNSPACED.test(text)) return words
  return words.flatMap((word) => (UNSPACED.test(word) ? [...WORDS.segment(word)].map(({ segment }) => segment) : word))
}
