/** Splits texts into sentences and words, in any writing system. */

import { splitSentences } from '#shared/sentences.ts'

const wordSegmenter = new Intl.Segmenter('zh', { granularity: 'word' })
/** Matches a character of a writing system that has no spaces between words, such as Chinese. */
const UNSPACED_SCRIPT = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/u

const BEFORE_GERMAN_ORDINAL = [
  '(?<!I )[Aa]m|[Ii]m|[Zz]um|[Vv]om|[Bb]eim',
  '[Dd](?:e[mnrs]|ie|as)', // articles such as "dem"
  '(?:[Mm]ein|[Ss]ein|[Ii]hr|[Uu]nser)\\p{Ll}{0,2}',
  '\\p{Lu}\\p{Ll}{2,}s', // a genitive such as "Omas"
].join('|')
/**
 * Matches a text that ends with a German ordinal number. The full stop after such a number doesn't end the sentence:
 * "Omas 80. Geburtstag", "im 3. Stock". Doesn't match "I am 40. Ana is 38."
 */
const GERMAN_ORDINAL = new RegExp(`(?<!\\p{L})(?:${BEFORE_GERMAN_ORDINAL}) \\d{1,2}\\.$`, 'u')

const HAS_SECOND_SENTENCE = /[.!?…。！？\n]["”»」)]*\s*[^\s.!?…。！？"”»」)]/

/** Splits a text into sentences, but not within quotations or after German ordinal numbers such as "3." */
export function splitIntoSentences(text: string): string[] {
  if (!HAS_SECOND_SENTENCE.test(text)) return text.trim() ? [text.trim()] : []
  const sentences: string[] = []
  let sentence = ''
  for (const segment of splitSentences(text)) {
    const isNewSentence = sentence === ''
    if (isNewSentence && continuesQuotation(segment, sentences.at(-1))) sentence = `${sentences.pop()} `
    sentence += segment
    const endsLine = /\n\s*$/.test(sentence)
    if (isUnfinished(sentence) && !endsLine) continue
    if (sentence.trim()) sentences.push(sentence.trim())
    sentence = ''
  }
  if (sentence.trim()) sentences.push(sentence.trim())
  return sentences
}

/** Returns whether a text tells who has said the quotation before it: "Am I late?" he asked. */
const continuesQuotation = (text: string, previousSentence = '') =>
  /^\p{Ll}/u.test(text) && /["”»]$/.test(previousSentence)

/** Maximum length of a quotation. In a longer one, the closing quotation mark is probably missing. */
const MAX_QUOTATION_LENGTH = 300

const isUnfinished = (sentence: string) =>
  GERMAN_ORDINAL.test(sentence.trimEnd().slice(-20)) ||
  (hasOpenQuotation(sentence) && sentence.length < MAX_QUOTATION_LENGTH)

function hasOpenQuotation(text: string): boolean {
  const straightMarks = text.split('"').length - 1
  return straightMarks % 2 === 1 || text.lastIndexOf('“') > text.lastIndexOf('”')
}

/** Returns a text in lower case and without accents, so that "Café" and "cafe" are the same word. */
export function normalizeText(text: string): string {
  const isAscii = !/\P{ASCII}/u.test(text)
  if (isAscii) return text.toLowerCase()
  return text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase()
}

/** Returns the words of a text in lower case and without accents. */
export function normalizedWords(text: string): string[] {
  const words = normalizeText(text).match(/[\p{L}\p{N}]+/gu) ?? []
  if (!UNSPACED_SCRIPT.test(text)) return words
  return words.flatMap((word) => (UNSPACED_SCRIPT.test(word) ? segmentIntoWords(word) : word))
}

/**
 * Maximum number of characters to segment at once. The segmenter's time grows with the square of the length, and a line
 * of Chinese can be long.
 */
const MAX_SEGMENTED_LENGTH = 60

function segmentIntoWords(unspacedText: string): string[] {
  const words: string[] = []
  for (let start = 0; start < unspacedText.length; start += MAX_SEGMENTED_LENGTH) {
    const part = unspacedText.slice(start, start + MAX_SEGMENTED_LENGTH)
    for (const { segment } of wordSegmenter.segment(part)) words.push(segment)
  }
  return words
}

const WORD_ENDING = /(?:ies|ing|ed|es|s|ly|en|er|e|y)$/

/** Returns the first letters of a word without its ending, so that "walks", "walked" and "walking" are the same. */
export const stemOf = (word: string) => word.replace(WORD_ENDING, '').slice(0, 6) || word

/** Joins sentences with a space between them, except after Chinese punctuation. */
export function joinSentences(sentences: string[]): string {
  let text = ''
  for (const sentence of sentences) {
    const needsSpace = text !== '' && !/[。！？]$/.test(text)
    text += needsSpace ? ` ${sentence}` : sentence
  }
  return text
}

export const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)
export const uncapitalize = (text: string) => text.charAt(0).toLowerCase() + text.slice(1)

const HALF_AN_EMOJI = /[\uD800-\uDBFF]$/

/** Shortens a text, if possible between two words, and never within an emoji. Adds "…". */
export function truncateAtWord(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text
  const start = text.slice(0, maxLength - 1).replace(HALF_AN_EMOJI, '')
  const lastSpace = start.search(/\s\S*$/)
  return `${lastSpace > maxLength / 2 ? start.slice(0, lastSpace) : start}…`
}
