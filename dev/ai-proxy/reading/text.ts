/** Splits texts into sentences and words, in any script. */

import { splitSentences } from '#shared/sentences.ts'

const wordSegmenter = new Intl.Segmenter('zh', { granularity: 'word' })
/** Matches a character of a script without spaces between words. */
const UNSPACED_SCRIPT = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/u
/**
 * Matches a text that ends with a German ordinal number, where the full stop doesn't end the sentence: "Omas 80.
 * Geburtstag", "im 3. Stock". Doesn't match "I am 40. Ana is 38."
 */
const GERMAN_ORDINAL =
  /(?<!\p{L})(?:(?<!I )[Aa]m|[Ii]m|[Zz]um|[Vv]om|[Bb]eim|[Dd](?:e[mnrs]|ie|as)|(?:[Mm]ein|[Ss]ein|[Ii]hr|[Uu]nser)\p{Ll}{0,2}|\p{Lu}\p{Ll}{2,}s) \d{1,2}\.$/u
/** Matches a text in which something follows after the end of a sentence. */
const HAS_SECOND_SENTENCE = /[.!?…。！？\n]["”»」)]*\s*[^\s.!?…。！？"”»」)]/

/** Maximum length of a quotation. In a longer one, the closing quotation mark is probably missing. */
const MAX_QUOTATION_LENGTH = 300

/** Splits a text into sentences, but not within quotations or after German ordinal numbers such as "3." */
export function splitIntoSentences(text: string): string[] {
  if (!HAS_SECOND_SENTENCE.test(text)) return text.trim() ? [text.trim()] : []
  const sentences: string[] = []
  let sentence = ''
  for (const segment of splitSentences(text)) {
    // Keep a quotation and its speaker together: "Am I late?" he asked.
    if (!sentence && /^\p{Ll}/u.test(segment) && /["”»]$/.test(sentences.at(-1) ?? '')) sentence = `${sentences.pop()} `
    sentence += segment
    const isCut =
      GERMAN_ORDINAL.test(sentence.trimEnd().slice(-20)) ||
      (hasOpenQuotation(sentence) && sentence.length < MAX_QUOTATION_LENGTH)
    if (isCut && !/\n\s*$/.test(sentence)) continue
    if (sentence.trim()) sentences.push(sentence.trim())
    sentence = ''
  }
  if (sentence.trim()) sentences.push(sentence.trim())
  return sentences
}

const hasOpenQuotation = (text: string) =>
  (text.includes('"') && text.split('"').length % 2 === 0) || text.lastIndexOf('“') > text.lastIndexOf('”')

/** Returns a text in lower case and without accents, so that "Café" and "cafe" are the same word. */
export const normalizeText = (text: string) =>
  (/\P{ASCII}/u.test(text) ? text.normalize('NFKD').replace(/\p{M}/gu, '') : text).toLowerCase()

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
    for (const { segment } of wordSegmenter.segment(unspacedText.slice(start, start + MAX_SEGMENTED_LENGTH)))
      words.push(segment)
  }
  return words
}

/** Returns the first letters of a word without its ending, so that "walks", "walked" and "walking" are the same. */
export const stemOf = (word: string) => word.replace(/(?:ies|ing|ed|es|s|ly|en|er|e|y)$/, '').slice(0, 6) || word

/** Joins sentences with a space between them, except after Chinese punctuation. */
export const joinSentences = (sentences: string[]) =>
  sentences.reduce((text, sentence) => text + (!text || /[。！？]$/.test(text) ? '' : ' ') + sentence, '')

export const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)
export const uncapitalize = (text: string) => text.charAt(0).toLowerCase() + text.slice(1)

/** Shortens a text, if possible between two words, and never within an emoji. Adds "…". */
export function truncateAtWord(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text
  const cut = text.slice(0, maxLength - 1).replace(/[\uD800-\uDBFF]$/, '')
  const lastSpace = cut.search(/\s\S*$/)
  return `${lastSpace > maxLength / 2 ? cut.slice(0, lastSpace) : cut}…`
}
