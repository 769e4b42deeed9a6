import { findEventTags } from '../words/event-tags.ts'
import { startsWithDiaryVerb } from '../words/sentence-starts.ts'
import { findFeelings, QUOTATION } from './feelings.ts'
import { detectLanguage } from './language.ts'
import { isHeading, isListItem, markdownToText } from './markdown.ts'
import { findMomentName, isOnlyDateOrTime, nameFromHeading } from './moment-names.ts'
import { capitalize, joinSentences, normalizedWords, splitIntoSentences, truncateAtWord, uncapitalize } from './text.ts'

/** Maximum length of a summary. The program accepts slightly longer ones. */
const MAX_SUMMARY_LENGTH = 290

/** Returns a name for a moment, and a summary that speaks to the writer: "You slept badly again." */
export function describeMoment(markdown: string): { name: string; summary: string } {
  const lines = markdown.split('\n').filter((line) => line.trim())
  const heading = findOpeningHeading(lines)
  const sentences = splitLinesIntoSentences(lines.filter((line) => !isHeading(line)))
  if (sentences.length === 0) sentences.push(heading || markdownToText(markdown) || '…')

  const { name, sentenceIndex } = findMomentName(sentences)
  const summary = withFullStop(toSecondPerson(selectSummarySentences(sentences, sentenceIndex)))
  return { name: nameFromHeading(heading) || name, summary: truncateAtWord(summary, MAX_SUMMARY_LENGTH) }
}

/**
 * Returns the last heading before the first text, because this heading describes the text. Earlier headings are only
 * titles.
 */
function findOpeningHeading(lines: string[]): string {
  const firstTextLine = lines.findIndex((line) => !isHeading(line))
  const headings = firstTextLine < 0 ? lines : lines.slice(0, firstTextLine)
  return markdownToText(headings.at(-1) ?? '')
}

const GREETING = /^(?:dear|hello|hi|liebes|cher) (?:diary|journal|tagebuch)[,!. ]*/i

/**
 * Splits the lines of a moment into sentences. A whole list becomes one sentence, together with the text that announces
 * it.
 */
function splitLinesIntoSentences(lines: string[]): string[] {
  const text = markdownToText(lines.filter((line) => !isListItem(line)).join('\n')).replace(GREETING, '')
  const sentences = splitIntoSentences(text).map((sentence) => sentence.replace(/\s+/g, ' '))
  const list = joinListItems(lines.filter(isListItem))
  addListToAnnouncement(sentences, list)
  return sentences
}

/** Adds a list after the sentence that ends with a colon ("Three good things:"), or otherwise at the end. */
function addListToAnnouncement(sentences: string[], list: string): void {
  const announcement = sentences.findIndex((sentence) => /[:：]$/.test(sentence))
  if (announcement >= 0) sentences[announcement] += ` ${list}`
  else if (list) sentences.push(list)
}

function joinListItems(lines: string[]): string {
  const items = lines.map((line, index) => {
    const item = markdownToText(line).replace(/[.;,]$/, '')
    return index > 0 && startsWithDiaryVerb(item) ? uncapitalize(item) : item
  })
  return items.join('; ')
}

const MIN_SUMMARY_LENGTH = 60

/**
 * Returns the sentences for a summary: the one that contains the moment's name, the following ones until the summary is
 * long enough, and the last sentence that describes an outcome, such as a decision or a feeling.
 */
function selectSummarySentences(sentences: string[], nameIndex: number): string {
  const start = hasTitleBefore(sentences, nameIndex) ? nameIndex - 1 : nameIndex
  const [first = '', second = '', ...rest] = sentences.slice(start)
  let summary = addSentenceIfItFits(first, second)
  while (summary.length < MIN_SUMMARY_LENGTH && rest.length > 0) summary = addSentenceIfItFits(summary, rest.shift())
  const outcome = rest.findLast((sentence) => !needsPreviousSentence(sentence) && describesOutcome(sentence))
  return addSentenceIfItFits(summary, outcome)
}

/**
 * Returns whether the sentence before is very short, and therefore probably a title: "Dentist. Root canal." A date or a
 * time, as in "Monday. Root canal.", is no title.
 */
function hasTitleBefore(sentences: string[], index: number): boolean {
  const sentenceBefore = sentences[index - 1] ?? ''
  const wordCount = normalizedWords(sentenceBefore).length
  const isShort = wordCount > 0 && wordCount < 3
  return isShort && /[.!。！]$/.test(sentenceBefore) && !isOnlyDateOrTime(sentenceBefore)
}

function addSentenceIfItFits(summary: string, sentence = ''): string {
  const isTooLong = summary.length + sentence.length >= MAX_SUMMARY_LENGTH
  return sentence && !isTooLong ? joinSentences([summary, sentence]) : summary
}

/**
 * Returns whether a sentence can't be understood without the one before it, because it begins with a word such as "she"
 * or "but".
 */
const needsPreviousSentence = (sentence: string) =>
  /^(?:he|she|it|they|that|this|then|but|and|so|er|sie|es|aber|und|il|elle|mais|et|ce)\b/i.test(sentence)

function describesOutcome(sentence: string): boolean {
  const tags = findEventTags(sentence)
  return tags.has('decision') || tags.has('realization') || findFeelings(sentence).size > 0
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

/** Changes a text so that it speaks to the writer: "You ran" instead of "I ran" or "Ran". */
export function toSecondPerson(text: string): string {
  const language = detectLanguage(text)
  if (language === 'zh') return replaceOutsideQuotations(text, CHINESE_REPLACEMENTS)
  // In other languages, the verb would need another form after "you" than after "I". Keep the writer's own words,
  // because a wrong verb would be worse.
  if (language !== 'en') return text
  const sentences = splitIntoSentences(text).map((sentence) => {
    const withSubject = startsWithDiaryVerb(sentence) ? `You ${uncapitalize(sentence)}` : sentence
    return capitalize(replaceOutsideQuotations(withSubject, ENGLISH_REPLACEMENTS))
  })
  return sentences.join(' ')
}

function replaceOutsideQuotations(text: string, replacements: Replacement[]): string {
  const quotations = text.match(QUOTATION) ?? []
  let result = ''
  for (const [index, textBeforeQuotation] of text.split(QUOTATION).entries()) {
    let replaced = textBeforeQuotation
    for (const [pattern, replacement] of replacements) replaced = replaced.replace(pattern, replacement)
    result += replaced + (quotations[index] ?? '')
  }
  return result
}
