/**
 * Texts that are too long to be folded for each search are looked through as they are stored, with a pattern that knows how
 * each letter may be written there.
 */

import { foldText } from '#shared/highlight.ts'

/** Finds this text wherever `foldText` would, whatever its accents and capitals. */
export function foldedPattern(text: string): RegExp {
  const letters = [...foldText(text).normalize('NFC')]
  return new RegExp(letters.map((letter) => writtenAs(letter) + ACCENTS).join(''), 'giu')
}

/** Such as come after their letter. */
const ACCENTS = '[\\u0300-\\u036f]*'

const writtenAs = (letter: string) => {
  const others = spellings().get(letter)
  return others ? `[${letter}${others}]` : letter.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')
}

/** The alphabets whose letters have accents: Latin with Greek and Cyrillic, and the rarer letters of Latin and Greek. */
const ALPHABETS = [
  [0xc0, 0x52f],
  [0x1e00, 0x1fff],
] as const

let known: Map<string, string> | undefined

/** For a letter all others that are folded to it: ê, ë and many more for e. */
function spellings(): Map<string, string> {
  if (known) return known
  known = new Map()
  for (const [first, last] of ALPHABETS) {
    for (let code = first; code <= last; code++) {
      const letter = String.fromCharCode(code)
      const plain = foldText(letter)
      if (plain && plain !== letter) known.set(plain, (known.get(plain) ?? '') + letter)
    }
  }
  return known
}
