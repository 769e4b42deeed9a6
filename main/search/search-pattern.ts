/**
 * Searches long texts without regard to accents and upper case. `foldForSearch` would be too slow for them. Instead,
 * the search term becomes a regular expression that matches every way to write each letter.
 */

import { foldForSearch } from '#shared/highlight.ts'
import { composeDottedLetters } from '../db-ops/moment-search.ts'

/**
 * Returns a pattern that finds the search term, whatever the accents and the case of its letters. It finds the same
 * places as a search in texts that `foldForSearch` has returned.
 */
export function createSearchPattern(text: string): RegExp {
  const letters = [...composeDottedLetters(foldForSearch(text).normalize('NFC'))]
  const combiningAccents = `[${getLetterVariants().get('')}]*` // which follow their letter
  const pattern = letters.map((letter) => createLetterPattern(letter) + combiningAccents).join('')
  return new RegExp(pattern, 'giu')
}

function createLetterPattern(letter: string): string {
  // Some letters with a dot below, as in Hindi and Bengali, can be written as one or as two characters. NFC always
  // splits them.
  const splitLetter = letter.normalize('NFC')
  if (splitLetter !== letter) return `(?:${letter}|${splitLetter})`
  const variants = getLetterVariants().get(letter)
  return variants ? `[${letter}${variants}]` : escapeForPattern(letter)
}

const escapeForPattern = (character: string) => character.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')

/**
 * Unicode ranges with accented letters: Latin, Greek, Cyrillic, Hebrew and Arabic, and the rarer letters of Latin and
 * Greek.
 */
const ACCENTED_RANGES = [
  [0xa0, 0x6ff],
  [0x1e00, 0x1fff],
  [0x2019, 0x2019], // the curly apostrophe, which copied text often contains
] as const

/**
 * A combining accent of ancient Greek. Its upper case is the letter Ι, so a pattern that ignores case would match each
 * ι as an accent.
 */
const COMBINING_IOTA = '\u0345'

let letterVariants: Map<string, string> | undefined

/**
 * Maps each letter to its variants, such as "e" to "ê", "ë" and many more. `foldForSearch` turns all of these into the
 * same letter. It removes combining accents, so these are the variants of the empty string.
 */
function getLetterVariants(): Map<string, string> {
  if (letterVariants) return letterVariants
  letterVariants = new Map()
  for (const [first, last] of ACCENTED_RANGES) {
    for (let code = first; code <= last; code++) {
      const letter = String.fromCharCode(code)
      const plainLetter = foldForSearch(letter)
      if (plainLetter === letter || letter === COMBINING_IOTA) continue
      const otherVariants = letterVariants.get(plainLetter) ?? ''
      letterVariants.set(plainLetter, otherVariants + letter)
    }
  }
  return letterVariants
}
