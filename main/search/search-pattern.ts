/**
 * Searches long texts without regard to accents and upper case. `foldForSearch` would be too slow for them. Instead,
 * the search term becomes a regular expression that matches every way to write each letter.
 */

import { foldForSearch } from '#shared/highlight.ts'
import { composeDottedLetters } from '../db-ops/moment-search.ts'

/**
 * Returns a pattern that finds the search term, whatever the accents and the case of its letters. The pattern finds the
 * same places as if both the term and the text had been converted with `foldForSearch`.
 */
export function createSearchPattern(text: string): RegExp {
  const letters = [...composeDottedLetters(foldForSearch(text).normalize('NFC'))]
  const followingAccents = `[${getAccentedCharacters().combiningAccents}]*`
  const pattern = letters.map((letter) => createLetterPattern(letter) + followingAccents).join('')
  return new RegExp(pattern, 'giu')
}

function createLetterPattern(letter: string): string {
  const letterAndDot = splitDottedLetter(letter)
  if (letterAndDot) return `(?:${letter}|${letterAndDot})`
  const variants = getAccentedCharacters().variantsByLetter.get(letter)
  return variants ? `[${letter}${variants}]` : escapeForPattern(letter)
}

/**
 * Splits a letter with a dot below, as in Hindi and Bengali, into two characters: the letter and the dot. A text can
 * contain either form. Returns null for all other letters. Unicode's normal form NFC always splits these letters,
 * although it joins other letters with their accents.
 */
function splitDottedLetter(letter: string): string | null {
  const normalizedLetter = letter.normalize('NFC')
  return normalizedLetter === letter ? null : normalizedLetter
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
 * A combining accent of ancient Greek, which search patterns must not contain. Its upper case is the letter Ι, so a
 * pattern that ignores case would match each ι as an accent.
 */
const COMBINING_IOTA = '\u0345'

interface AccentedCharacters {
  /** Maps each letter to its variants, such as "e" to "ê", "ë" and many more. */
  variantsByLetter: Map<string, string>
  /** Accents that are characters of their own, and follow their letter. */
  combiningAccents: string
}

let accentedCharacters: AccentedCharacters | undefined

function getAccentedCharacters(): AccentedCharacters {
  accentedCharacters ??= collectAccentedCharacters()
  return accentedCharacters
}

function collectAccentedCharacters(): AccentedCharacters {
  const variantsByLetter = new Map<string, string>()
  let combiningAccents = ''
  for (const [first, last] of ACCENTED_RANGES) {
    for (let code = first; code <= last; code++) {
      const character = String.fromCharCode(code)
      const plainLetter = foldForSearch(character)
      if (plainLetter === character || character === COMBINING_IOTA) continue
      const isCombiningAccent = plainLetter === ''
      if (isCombiningAccent) combiningAccents += character
      else variantsByLetter.set(plainLetter, (variantsByLetter.get(plainLetter) ?? '') + character)
    }
  }
  return { variantsByLetter, combiningAccents }
}
