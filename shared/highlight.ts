/**
 * Finds the words of a search in a text, whatever their capitals and accents. For the comparison, both are "folded":
 * changed to lower case and stripped of most accents. Folding can change the length of a text: a Korean syllable
 * becomes up to three letters. So each folded character remembers the position of the original one.
 */

export interface TextRange {
  start: number
  end: number
}

/**
 * Returns where the words of a search occur in a text, in the order of the text. Ranges that touch are merged. Words of
 * one letter are ignored, because they occur almost everywhere.
 */
export function findHighlightRanges(text: string, query: string): TextRange[] {
  const searchWords = query
    .split(/\s+/)
    .map(foldForSearch)
    .filter((word) => word.length >= 2)
  const foldedText = foldWithOriginalPositions(text)
  return mergeRanges(searchWords.flatMap((word) => findOccurrences(foldedText, word)))
}

/** Returns every occurrence of a text, ignoring case but not accents. */
export function findTextIgnoringCase(text: string, searchText: string): TextRange[] {
  return findOccurrences(
    foldWithOriginalPositions(text, toLowerCase),
    foldWithOriginalPositions(searchText, toLowerCase).folded,
  )
}

function findOccurrences(text: FoldedText, searchText: string): TextRange[] {
  const { folded, originalStarts, originalEnds } = text
  const ranges: TextRange[] = []
  if (!searchText) return ranges
  let index = folded.indexOf(searchText)
  while (index !== -1) {
    const nextIndex = index + searchText.length
    ranges.push({ start: originalStarts?.[index] ?? index, end: originalEnds?.[nextIndex - 1] ?? nextIndex })
    index = folded.indexOf(searchText, nextIndex)
  }
  return ranges
}

/** Returns the text in the form in which searches compare it: in lower case and without accents. */
export const foldForSearch = (text: string) => foldWithOriginalPositions(text).folded

interface FoldedText {
  folded: string
  /**
   * For each UTF-16 code unit of `folded`, the position in the original text where its character begins. Missing if no
   * position has changed.
   */
  originalStarts?: number[]
  /**
   * For each UTF-16 code unit of `folded`, the position in the original text where its character ends. Missing if no
   * position has changed.
   */
  originalEnds?: number[]
}

function foldWithOriginalPositions(text: string, foldCharacter = removeAccents): FoldedText {
  // Most texts are plain ASCII. Folding them character by character would take fifty times as long.
  const isAscii = /^[\0-\x7f]*$/.test(text)
  if (isAscii) return { folded: text.toLowerCase() }
  const originalStarts: number[] = []
  const originalEnds: number[] = []
  let folded = ''
  let start = 0
  for (const character of text) {
    const end = start + character.length
    const foldedCharacter = foldCharacter(character)
    const isSeparateAccent = foldedCharacter === ''
    if (isSeparateAccent) extendPreviousCharacter(originalEnds, start, end)
    for (let unit = 0; unit < foldedCharacter.length; unit++) {
      originalStarts.push(start)
      originalEnds.push(end)
    }
    folded += foldedCharacter
    start = end
  }
  return { folded, originalStarts, originalEnds }
}

/**
 * In some texts, an accent is a separate character after its letter. This function extends the letter's range in the
 * original text, so that the range includes the accent. If the folded letter has several code units, the end is changed
 * for all of them.
 */
function extendPreviousCharacter(originalEnds: number[], previousEnd: number, newEnd: number): void {
  for (let unit = originalEnds.length - 1; originalEnds[unit] === previousEnd; unit--) originalEnds[unit] = newEnd
}

const toLowerCase = (character: string) => character.toLowerCase()
const removeAccents = (character: string) => {
  if (character < '\x80') return toLowerCase(character)
  const baseLetter = toLowerCase(character.normalize('NFD').replace(ACCENTS, ''))
  return SIMPLER_CHARACTERS[baseLetter] ?? baseLetter
}

/**
 * Matches the accents of Latin, Greek, Cyrillic, Hebrew and Arabic. In most other scripts, such as that of Hindi,
 * `\p{M}` also matches vowels. They are excluded, because a word without its vowels would be another word.
 */
const ACCENTS = /(?![\u0700-\uffff])\p{M}/gu

/**
 * Characters that a search treats like more common ones. The Greek ς and the Turkish ı have the same capital letters as
 * σ and i. The curly apostrophe and the non-breaking space are common in text from web pages.
 */
const SIMPLER_CHARACTERS: Record<string, string> = { ς: 'σ', ı: 'i', '’': "'", '\xa0': ' ' }

function mergeRanges(ranges: TextRange[]): TextRange[] {
  const merged: TextRange[] = []
  for (const range of ranges.sort((a, b) => a.start - b.start)) {
    const last = merged.at(-1)
    if (last && range.start <= last.end) last.end = Math.max(last.end, range.end)
    else merged.push({ ...range })
  }
  return merged
}
