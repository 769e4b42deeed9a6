/** Sentences and words, in whatever script somebody writes. */

import { splitSentences } from '#shared/sentences.ts'

const WORDS = new Intl.Segmenter('zh', { granularity: 'word' })
/** Written without blanks between the words. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/u
/** "Omas 80. Geburtstag", "im 3. Stock", but not "I am 40. Ana is 38." */
const GERMAN_ORDINAL =
  /(?<!\p{L})(?:(?<!I )[Aa]m|[Ii]m|[Zz]um|[Vv]om|[Bb]eim|[Dd](?:e[mnrs]|ie|as)|(?:[Mm]ein|[Ss]ein|[Ii]hr|[Uu]nser)\p{Ll}{0,2}|\p{Lu}\p{Ll}{2,}s) \d{1,2}\.$/u
/** Only such a text can have a second sentence. */
const HAS_END = /[.!?…。！？\n]["”»」)]*\s*[^\s.!?…。！？"”»」)]/

/** More sentences than this are hardly one quotation: somebody forgot to close it. */
const LONGEST_QUOTATION = 300

/** What was cut inside a German ordinal or quotation marks is joined again. */
export function sentencesOf(text: string): string[] {
  if (!HAS_END.test(text)) return text.trim() ? [text.trim()] : []
  const sentences: string[] = []
  let begun = ''
  for (const segment of splitSentences(text)) {
    // "Am I late?" he asked.
    if (!begun && /^\p{Ll}/u.test(segment) && /["”»]$/.test(sentences.at(-1) ?? '')) begun = `${sentences.pop()} `
    begun += segment
    const isCut =
      GERMAN_ORDINAL.test(begun.trimEnd().slice(-20)) || (isQuoting(begun) && begun.length < LONGEST_QUOTATION)
    if (isCut && !/\n\s*$/.test(begun)) continue
    if (begun.trim()) sentences.push(begun.trim())
    begun = ''
  }
  if (begun.trim()) sentences.push(begun.trim())
  return sentences
}

const isQuoting = (text: string) =>
  (text.includes('"') && text.split('"').length % 2 === 0) || text.lastIndexOf('“') > text.lastIndexOf('”')

/** Lower case and without accents, so that "Café" and "cafe" are one word. */
export const folded = (text: string) =>
  (/\P{ASCII}/u.test(text) ? text.normalize('NFKD').replace(/\p{M}/gu, '') : text).toLowerCase()

export function wordsOf(text: string): string[] {
  const words = folded(text).match(/[\p{L}\p{N}]+/gu) ?? []
  if (!UNSPACED.test(text)) return words
  return words.flatMap((word) => (UNSPACED.test(word) ? segmented(word) : word))
}

/** For words its time grows in the same way, and a line of Chinese can be long. */
const MOST_AT_ONCE = 60

function segmented(run: string): string[] {
  const words: string[] = []
  for (let at = 0; at < run.length; at += MOST_AT_ONCE) {
    for (const { segment } of WORDS.segment(run.slice(at, at + MOST_AT_ONCE))) words.push(segment)
  }
  return words
}

/** "Walks", "walked" and "walking" are one word here, by their first letters. */
export const stemOf = (word: string) => word.replace(/(?:ies|ing|ed|es|s|ly|en|er|e|y)$/, '').slice(0, 6) || word

/** Chinese sentences stand without a blank between them. */
export const joined = (sentences: string[]) =>
  sentences.reduce((text, sentence) => text + (!text || /[。！？]$/.test(text) ? '' : ' ') + sentence, '')

export const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)
export const uncapitalized = (text: string) => text.charAt(0).toLowerCase() + text.slice(1)

/** Ends between two words where there are any, and never inside an emoji. */
export function cutAtWord(text: string, most: number): string {
  if (text.length <= most) return text
  const cut = text.slice(0, most - 1).replace(/[\uD800-\uDBFF]$/, '')
  const lastBlank = cut.search(/\s\S*$/)
  return `${lastBlank > most / 2 ? cut.slice(0, lastBlank) : cut}…`
}
