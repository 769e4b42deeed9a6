/**
 * Where the words of a search stand in a text, whatever their capitals, and mostly whatever their accents. Folding changes
 * the length of a text (a Korean syllable becomes up to three letters), so every position leads back to the letters that
 * it came from.
 */

export interface TextRange {
  start: number
  end: number
}

/** In the order of the text, and joined where they touch. Words of one letter are too common to be shown. */
export function findHighlightRanges(text: string, query: string): TextRange[] {
  const words = query
    .split(/\s+/)
    .map((word) => fold(word).folded)
    .filter((word) => word.length >= 2)
  return joinRanges(findFolded(text, words))
}

/** Every place of any of these folded texts, in no order. */
export function findFolded(text: string, wanted: string[]): TextRange[] {
  const folded = fold(text)
  return wanted.flatMap((word) => findIn(folded, word))
}

/** Every place of a text as it is written but for its capitals, in order. */
export function findIgnoringCase(text: string, wanted: string): TextRange[] {
  return findIn(fold(text, lowerCase), fold(wanted, lowerCase).folded)
}

function findIn({ folded, starts, ends }: Folded, wanted: string): TextRange[] {
  const ranges: TextRange[] = []
  for (let at = folded.indexOf(wanted); wanted && at !== -1; at = folded.indexOf(wanted, at + wanted.length)) {
    const last = at + wanted.length - 1
    ranges.push({ start: starts?.[at] ?? at, end: ends?.[last] ?? last + 1 })
  }
  return ranges
}

/** The one way to compare names and words with what somebody is looking for. */
export const foldForSearch = (text: string) => fold(text).folded

interface Folded {
  folded: string
  /** For each unit of the folded text, where the letter that it came from begins and ends; absent where nothing moved. */
  starts?: number[]
  ends?: number[]
}

function fold(text: string, foldLetter = withoutAccents): Folded {
  // Most texts are plain, and folding letter by letter takes fifty times as long.
  if (/^[\0-\x7f]*$/.test(text)) return { folded: text.toLowerCase() }
  const starts: number[] = []
  const ends: number[] = []
  let folded = ''
  let start = 0
  for (const letter of text) {
    const end = start + letter.length
    const plain = foldLetter(letter)
    // An accent that stands by itself belongs to the letter before it.
    if (!plain) for (let unit = ends.length - 1; ends[unit] === start; unit--) ends[unit] = end
    for (let unit = 0; unit < plain.length; unit++) {
      starts.push(start)
      ends.push(end)
    }
    folded += plain
    start = end
  }
  return { folded, starts, ends }
}

const lowerCase = (letter: string) => letter.toLowerCase()
const withoutAccents = (letter: string) => {
  if (letter < '\x80') return lowerCase(letter)
  const plain = lowerCase(letter.normalize('NFD').replace(ACCENT, ''))
  return TYPED_AS[plain] ?? plain
}

/** Latin, Greek, Cyrillic, Hebrew and Arabic come first. The marks of later scripts are vowels, which make another word. */
const ACCENT = /(?![\u0700-\uffff])\p{M}/gu

/**
 * Small letters that share their capital with a more common one: the Greek s that ends a word, and the Turkish ı. And what
 * copied pages have for an apostrophe and a blank.
 */
const TYPED_AS: Record<string, string> = { ς: 'σ', ı: 'i', '’': "'", '\xa0': ' ' }

function joinRanges(ranges: TextRange[]): TextRange[] {
  const joined: TextRange[] = []
  for (const range of ranges.sort((a, b) => a.start - b.start)) {
    const last = joined.at(-1)
    if (last && range.start <= last.end) last.end = Math.max(last.end, range.end)
    else joined.push({ ...range })
  }
  return joined
}
