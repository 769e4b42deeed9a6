import { findEventTags } from '../words/event-tags.ts'
import { startsWithDiaryVerb } from '../words/sentence-starts.ts'
import { findFeelings, QUOTATION } from './feelings.ts'
import { detectLanguage } from './language.ts'
import { isHeading, isListItem, markdownToText } from './markdown.ts'
import { findMomentName, nameFromHeading } from './moment-names.ts'
import { capitalize, joinSentences, normalizedWords, splitIntoSentences, truncateAtWord, uncapitalize } from './text.ts'

/** Maximum length of a summary. The program accepts slightly longer ones. */
const MAX_SUMMARY_LENGTH = 290

/** Returns a name for a moment, and a summary that speaks to the writer: "You slept badly again." */
export function describeMoment(markdown: string): { name: string; summary: string } {
  const lines = markdown.split('\n').filter((line) => line.trim())
  // If there is a title and a heading, the heading describes the text below it.
  const text = lines.findIndex((line) => !isHeading(line))
  const heading = markdownToText((text < 0 ? lines : lines.slice(0, text)).at(-1) ?? '')
  const sentences = splitLinesIntoSentences(lines.filter((line) => !isHeading(line)))
  if (sentences.length === 0) sentences.push(heading || markdownToText(markdown) || '…')
  const { name, sentenceIndex: at } = findMomentName(sentences)
  return {
    name: nameFromHeading(heading) || name,
    summary: truncateAtWord(withFullStop(toSecondPerson(selectSummarySentences(sentences, at))), MAX_SUMMARY_LENGTH),
  }
}

const GREETING = /^(?:dear|hello|hi|liebes|cher) (?:diary|journal|tagebuch)[,!. ]*/i

/**
 * Splits the lines of a moment into sentences. A whole list becomes one sentence, together with the text that announces
 * it.
 */
function splitLinesIntoSentences(lines: string[]): string[] {
  const sentences: string[] = []
  const prose = lines.filter((line) => !isListItem(line))
  const points = lines.filter(isListItem).map((line) => markdownToText(line).replace(/[.;,]$/, ''))
  const text = markdownToText(prose.join('\n')).replace(GREETING, '')
  sentences.push(...splitIntoSentences(text).map((sentence) => sentence.replace(/\s+/g, ' ')))
  const announcement = sentences.findIndex((sentence) => /[:：]$/.test(sentence))
  const list = points
    .map((point, at) => (at > 0 && startsWithDiaryVerb(point) ? uncapitalize(point) : point))
    .join('; ')
  if (announcement >= 0) sentences[announcement] += ` ${list}`
  else if (list) sentences.push(list)
  return sentences
}

const MIN_SUMMARY_LENGTH = 60

/**
 * Returns the sentences for a summary: the one that contains the moment's name, the next ones until the summary is long
 * enough, and the last one that tells how it ended.
 */
function selectSummarySentences(sentences: string[], from: number): string {
  // A very short sentence before it is probably a title: "Dentist. Root canal."
  const before = sentences[from - 1] ?? ''
  const isTitled = /[.!。！]$/.test(before) && normalizedWords(before).length < 3
  const [first = '', second = '', ...rest] = sentences.slice(isTitled ? from - 1 : from)
  const join = (told: string, sentence: string) =>
    sentence && told.length + sentence.length < MAX_SUMMARY_LENGTH ? joinSentences([told, sentence]) : told
  let told = join(first, second)
  while (told.length < MIN_SUMMARY_LENGTH && rest.length > 0) told = join(told, rest.shift() ?? '')
  return join(told, rest.findLast((sentence) => !needsPreviousSentence(sentence) && isOutcome(sentence)) ?? '')
}

/**
 * Returns whether a sentence can't be understood without the one before it, because it begins with a word such as "she"
 * or "but".
 */
const needsPreviousSentence = (sentence: string) =>
  /^(?:he|she|it|they|that|this|then|but|and|so|er|sie|es|aber|und|il|elle|mais|et|ce)\b/i.test(sentence)

function isOutcome(sentence: string): boolean {
  const signs = findEventTags(sentence)
  return signs.has('decision') || signs.has('realization') || findFeelings(sentence).size > 0
}

const withFullStop = (text: string) => (/[\p{L}\p{N})]$/u.test(text) ? `${text}.` : text)

type Replacement = readonly [RegExp, string]

/** These replacements turn "I" into "you". Some people write a small "i". */
const ENGLISH_REPLACEMENTS: Replacement[] = [
  [/\b[Ii] am\b/g, 'you are'],
  [/\b[Ii] was\b/g, 'you were'],
  [/\b[Ii] wasn(['’])t\b/g, 'you weren$1t'],
  [/\b[Ii](['’])m\b/g, 'you$1re'],
  [/\b([Aa])m [Ii]\b/g, '$1re you'],
  [/\b([Ww])as [Ii]\b/g, '$1ere you'],
  [/\b[Ii]\b(?!\.[a-z])/g, 'you'],
  [/\bmyself\b/gi, 'yourself'],
  [/\bourselves\b/gi, 'yourselves'],
  [/\b(?:mine|ours)\b/gi, 'yours'],
  [/\b(?:my|our)\b/gi, 'your'],
  [/\b(?:me|we)\b/gi, 'you'],
  [/\bus\b/g, 'you'],
]
const CHINESE_REPLACEMENTS: Replacement[] = [[/我/g, '你']]

export function toSecondPerson(text: string): string {
  const language = detectLanguage(text)
  if (language === 'zh') return replaceOutsideQuotations(text, CHINESE_REPLACEMENTS)
  // In other languages the verbs would have to change, too. The writer's own words are better than a wrong form.
  if (language !== 'en') return text
  const told = splitIntoSentences(text).map((sentence) => {
    const said = replaceOutsideQuotations(
      startsWithDiaryVerb(sentence) ? `You ${uncapitalize(sentence)}` : sentence,
      ENGLISH_REPLACEMENTS,
    )
    return capitalize(said)
  })
  return told.join(' ')
}

/** Applies replacements to a text, but not to the quotations in it. */
function replaceOutsideQuotations(text: string, replacements: Replacement[]): string {
  const said = text.match(QUOTATION) ?? []
  return text
    .split(QUOTATION)
    .map((part, i) => replacements.reduce((told, [from, to]) => told.replace(from, to), part) + (said[i] ?? ''))
    .join('')
}
