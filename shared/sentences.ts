/**
 * Cuts a text into sentences. In doubt one ends, as in "Up at 7. Ana drove." and "Dinner with J. Then home.": a model can
 * join two, but never part one.
 */

const segmenter = new Intl.Segmenter(undefined, { granularity: 'sentence' })

/** In English and German. Most others write them small, which begins no sentence for the segmenter. */
const MONTH =
  'January?|Jänner|February?|March|März|April|Ma[iy]|Jun[ei]|Jul[iy]|August|September|O[ck]tober|November|De[cz]ember'
const SHORT_MONTH = 'Jan|Feb|M[aä]r|Apr|Jun|Jul|Aug|Sept?|O[ck]t|Nov|De[cz]'

/** Words with a full stop behind which the segmenter may end a sentence that surely goes on. */
const GOES_ON = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:${[
    '(?:Dr|Prof|Mrs?|Mme|St|Nr|ca|vs|z\\.B|e\\.g|i\\.e)\\.',
    // But not "Ran for 1 hr. Then bed."
    '(?<!\\d )(?:Ms|Fr|Hr)\\.',
    '(?:approx|kl|op|pp?|vol)\\.(?=\\s+\\d)',
    // J. R. Ewing, z. B., but not "We met at Joe's. J. paid."
    "(?<!\\p{L}['’])\\p{L}\\.(?:\\s+\\p{L}\\.)+",
    // 24. Dezember, 24./25. Dez. 2026, 3. 5. 2026, but not "Up at 7. 5.2 km by the river."
    `(?:\\d{1,2}\\\\?\\.[\\s/]*){1,4}(?:\\d{1,2}(?=\\.(?:\\d{4})?(?!\\d))|(?:${MONTH})(?!\\p{L})|(?:${SHORT_MONTH})(?=\\.))(?:\\.\\s+\\d{4})?`,
    // Dec. 24
    `(?:${SHORT_MONTH})\\.(?=\\s+\\d)`,
    // The number of a line: "12. Regen".
    '^\\s*\\d+\\\\?\\.',
  ].join('|')})`,
  'giu',
)

/** Behind all others one ends, though the segmenter sees no end in "Finished work. 2 hours of piano." */
const END_BEFORE_NUMBER = /\.(?=\s+\d)/g
/** Nor does it where somebody writes no capitals. A number that begins a line is rather a day: "24. grudnia". */
const END_BEFORE_SMALL_LETTER = /(?<=\p{L}{2}|\p{L} [\d:]{1,5})\.(?=\s+\p{Ll})/gu
const BEGINS_WITH_CAPITAL = /(?:^\P{L}*|[.!?]\s+)\p{Lu}/u

/** Each with the blanks behind it, so that together they are the text. */
export function splitSentences(text: string): string[] {
  // Line by line, which ends a sentence anyway: the segmenter's time grows with the square of what it is given.
  return text.split(/(?<=\n)/).flatMap((line) => {
    // It is shown a letter for each full stop that ends nothing, and "!" for one that does. So every offset stays as it is.
    let shown = line.replace(GOES_ON, (words) => words.replaceAll('.', 'X')).replace(END_BEFORE_NUMBER, '!')
    if (!BEGINS_WITH_CAPITAL.test(line)) shown = shown.replace(END_BEFORE_SMALL_LETTER, '!')
    return Array.from(segmenter.segment(shown), ({ segment, index }) => line.slice(index, index + segment.length))
  })
}
