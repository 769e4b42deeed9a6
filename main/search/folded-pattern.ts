/**
 * Texts that are too long to be folded for each search are looked through as they are stored, with a pattern that knows how
 * each letter may be written there.
 */

import { foldForSearch } from '#shared/highlight.ts'
import { joinDots } from '../db-ops/moment-search.ts'

/** Finds this text wherever `foldForSearch` would, whatever its accents and capitals. */
export function foldedPattern(text: string): RegExp {
  const accents = `[${spellings().get('')}]*` // such as come after their letter
  const letters = [...joinDots(foldForSearch(text).normalize('NFC'))]
  return new RegExp(letters.map((letter) => writtenAs(letter) + accents).join(''), 'giu')
}

const writtenAs = (letter: string) => {
  const parted = letter.normalize('NFC')
  if (parted !== letter) return `(?:${letter}|${parted})`
  const others = spellings().get(letter)
  return others ? `[${letter}${others}]` : letter.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')
}

/** The alphabets with accents: from Latin and Greek to Hebrew and Arabic, and the rarer letters of Latin and Greek. */
const ALPHABETS = [
  [0xa0, 0x6ff],
  [0x1e00, 0x1fff],
  [0x2019, 0x2019], // the apostrophe of copied pages
] as const

/** An accent of old Greek, whose capital is that of ι. Without regard to capitals it would stand for each ι as well. */
const IOTA_BELOW = '\u0345'

let known: Map<string, string> | undefined

/** For a letter all others that are folded to it: ê, ë and many more for e. What is folded to nothing are the accents. */
function spellings(): Map<string, string> {
  if (known) return known
  known = new Map()
  for (const [first, last] of ALPHABETS) {
    for (let code = first; code <= last; code++) {
      const letter = String.fromCharCode(code)
      const plain = foldForSearch(letter)
      if (plain !== letter && letter !== IOTA_BELOW) known.set(plain, (known.get(plain) ?? '') + letter)
    }
  }
  return known
}
