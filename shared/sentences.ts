/**
 * Splits a text into sentences. If a full stop may or may not end a sentence, as in "Up at 7. Ana drove.", the text is
 * split there: an AI model can combine two sentences, but it can't split one.
 */

const segmenter = new Intl.Segmenter(undefined, { granularity: 'sentence' })

/**
 * Names of months in English and German. Most other languages write months in lower case and need no list, because the
 * segmenter never begins a sentence with a lower-case letter.
 */
const MONTH =
  'January?|Jänner|February?|March|März|April|Ma[iy]|Jun[ei]|Jul[iy]|August|September|O[ck]tober|November|De[cz]ember'
const SHORT_MONTH = 'Jan|Feb|M[aä]r|Apr|Jun|Jul|Aug|Sept?|O[ck]t|Nov|De[cz]'

/**
 * Matches abbreviations and dates with full stops that don't end a sentence, although the segmenter may split the text
 * there.
 */
const NO_SENTENCE_END = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:${[
    '(?:Dr|Prof|Mrs?|Mme|St|Nr|ca|vs|z\\.B|e\\.g|i\\.e)\\.',
    // Titles, such as the German "Hr." for "Mr". After a number, the same letters are a unit, and the full stop can end
    // the sentence, as in "Ran for 1 hr. Then bed."
    '(?<!\\d )(?:Ms|Fr|Hr)\\.',
    '(?:approx|kl|op|pp?|vol)\\.(?=\\s+\\d)',
    // Initials and abbreviations such as "J. R. Ewing" and "z. B.", but not "We met at Joe's. J. paid."
    "(?<!\\p{L}['’])\\p{L}\\.(?:\\s+\\p{L}\\.)+",
    // Dates such as "24. Dezember", "24./25. Dez. 2026" and "3. 5. 2026", but not "Up at 7. 5.2 km by the river."
    `(?:\\d{1,2}\\\\?\\.[\\s/]*){1,4}(?:\\d{1,2}(?=\\.(?:\\d{4})?(?!\\d))|(?:${MONTH})(?!\\p{L})|(?:${SHORT_MONTH})(?=\\.))(?:\\.\\s+\\d{4})?`,
    // Dates such as "Dec. 24"
    `(?:${SHORT_MONTH})\\.(?=\\s+\\d)`,
    // A number at the beginning of a line, such as the day in "12. Regen" (German for "12th: rain")
    '^\\s*\\d+\\\\?\\.',
  ].join('|')})`,
  'giu',
)

/** Matches a full stop before a number, where the segmenter doesn't split: "Finished work. 2 hours of piano." */
const END_BEFORE_NUMBER = /\.(?=\s+\d)/g
/**
 * Matches a full stop before a lower-case letter, where the segmenter doesn't split. This is for texts that are written
 * without capital letters. A full stop after a number at the beginning of a line doesn't match, since the number is
 * probably part of a date, as in the Polish "24. grudnia".
 */
const END_BEFORE_LOWER_CASE = /(?<=\p{L}{2}|\p{L} [\d:]{1,5})\.(?=\s+\p{Ll})/gu
const HAS_CAPITALISED_SENTENCE = /(?:^\P{L}*|[.!?]\s+)\p{Lu}/u

/** Returns the sentences with the spaces after them, so that all of them together are the original text. */
export function splitSentences(text: string): string[] {
  // Split the text into lines first. A line break ends a sentence anyway, and for long texts the segmenter would be
  // very slow: its time grows with the square of the length.
  return text.split(/(?<=\n)/).flatMap(splitLine)
}

function splitLine(line: string): string[] {
  const sentences = segmenter.segment(replaceAmbiguousFullStops(line))
  return Array.from(sentences, ({ segment, index }) => line.slice(index, index + segment.length))
}

/**
 * Prepares a line so that the segmenter splits it at the right places. Each full stop that doesn't end a sentence
 * becomes "X". Each full stop that ends a sentence, but that the segmenter would miss, becomes "!". The result has the
 * same length as the line, so the positions of the sentences are the same.
 */
function replaceAmbiguousFullStops(line: string): string {
  const withoutFalseEnds = line.replace(NO_SENTENCE_END, (match) => match.replaceAll('.', 'X'))
  const withEndsBeforeNumbers = withoutFalseEnds.replace(END_BEFORE_NUMBER, '!')
  const isWithoutCapitals = !HAS_CAPITALISED_SENTENCE.test(line)
  return isWithoutCapitals ? withEndsBeforeNumbers.replace(END_BEFORE_LOWER_CASE, '!') : withEndsBeforeNumbers
}
