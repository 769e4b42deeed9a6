import { signsIn } from '../words/signs.ts'
import { isDeed } from '../words/turns.ts'
import { feelingsIn, QUOTED } from './feelings.ts'
import { languageOf } from './language.ts'
import { isHeading, isListItem, plainText } from './markdown.ts'
import { nameOf, nameOfHeading } from './naming.ts'
import { capitalized, cutAtWord, joined, sentencesOf, uncapitalized, wordsOf } from './text.ts'

/** What a program may keep of a summary, with room to spare. */
const LONGEST = 290

/** A moment's name, and a sentence or two about it, told to whoever wrote it: "You slept badly again." */
export function describe(markdown: string): { name: string; summary: string } {
  const lines = markdown.split('\n').filter((line) => line.trim())
  // Of a title and a heading, the heading says what follows.
  const text = lines.findIndex((line) => !isHeading(line))
  const heading = plainText((text < 0 ? lines : lines.slice(0, text)).at(-1) ?? '')
  const sentences = sentencesIn(lines.filter((line) => !isHeading(line)))
  if (sentences.length === 0) sentences.push(heading || plainText(markdown) || '…')
  const { name, at } = nameOf(sentences)
  return { name: nameOfHeading(heading) || name, summary: cutAtWord(ended(toWriter(theGist(sentences, at))), LONGEST) }
}

const GREETING = /^(?:dear|hello|hi|liebes|cher) (?:diary|journal|tagebuch)[,!. ]*/i

/** A list is one sentence, with whatever announces it. */
function sentencesIn(lines: string[]): string[] {
  const sentences: string[] = []
  const prose = lines.filter((line) => !isListItem(line))
  const points = lines.filter(isListItem).map((line) => plainText(line).replace(/[.;,]$/, ''))
  const text = plainText(prose.join('\n')).replace(GREETING, '')
  sentences.push(...sentencesOf(text).map((sentence) => sentence.replace(/\s+/g, ' ')))
  const announcement = sentences.findIndex((sentence) => /[:：]$/.test(sentence))
  const list = points.map((point, at) => (at > 0 && isDeed(point) ? uncapitalized(point) : point)).join('; ')
  if (announcement >= 0) sentences[announcement] += ` ${list}`
  else if (list) sentences.push(list)
  return sentences
}

const SHORT = 60

/** From the sentence that gave the name: that one, the next, more where they are short, and how it ended. */
function theGist(sentences: string[], from: number): string {
  // "Dentist. Root canal."
  const before = sentences[from - 1] ?? ''
  const isTitled = /[.!。！]$/.test(before) && wordsOf(before).length < 3
  const [first = '', second = '', ...rest] = sentences.slice(isTitled ? from - 1 : from)
  const join = (told: string, sentence: string) =>
    sentence && told.length + sentence.length < LONGEST ? joined([told, sentence]) : told
  let told = join(first, second)
  while (told.length < SHORT && rest.length > 0) told = join(told, rest.shift() ?? '')
  return join(told, rest.findLast((sentence) => !beginsLoosely(sentence) && isOutcome(sentence)) ?? '')
}

/** It would hang in the air without the sentence before it. */
const beginsLoosely = (sentence: string) =>
  /^(?:he|she|it|they|that|this|then|but|and|so|er|sie|es|aber|und|il|elle|mais|et|ce)\b/i.test(sentence)

function isOutcome(sentence: string): boolean {
  const signs = signsIn(sentence)
  return signs.has('decision') || signs.has('realization') || feelingsIn(sentence).size > 0
}

const ended = (text: string) => (/[\p{L}\p{N})]$/u.test(text) ? `${text}.` : text)

type Change = readonly [RegExp, string]

/** Some write "i". */
const ENGLISH: Change[] = [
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
const CHINESE: Change[] = [[/我/g, '你']]

export function toWriter(text: string): string {
  const language = languageOf(text)
  if (language === 'zh') return changed(text, CHINESE)
  // Others bend their verbs with the person; the writer's own words are better than a wrong form.
  if (language !== 'en') return text
  const told = sentencesOf(text).map((sentence) => {
    const said = changed(isDeed(sentence) ? `You ${uncapitalized(sentence)}` : sentence, ENGLISH)
    return capitalized(said)
  })
  return told.join(' ')
}

/** What stands in quotation marks stays as it was said. */
function changed(text: string, changes: Change[]): string {
  const said = text.match(QUOTED) ?? []
  return text
    .split(QUOTED)
    .map((part, i) => changes.reduce((told, [from, to]) => told.replace(from, to), part) + (said[i] ?? ''))
    .join('')
}
