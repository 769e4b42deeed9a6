import { continuesPreviousText, startsLaterInDay, startsWithDiaryVerb } from '../words/sentence-starts.ts'
import { type AnalyzedText, analyzeText } from './analyzed-text.ts'
import { isHeading, isListItem, markdownToText } from './markdown.ts'
import { nameFromHeading, removeLeadingTime } from './moment-names.ts'
import { findPeople } from './people.ts'

/** A sentence, a list item or another piece of an entry. The program has numbered them. */
export interface TextUnit {
  id: number
  text: string
  /** Whether there is an empty line before it. */
  startsParagraph: boolean
}

/**
 * Splits an entry into moments where its subject changes. Every unit becomes part of exactly one moment, in the order
 * of the entry.
 */
export function splitIntoMoments(units: TextUnit[]): TextUnit[][] {
  const moments: TextUnit[][] = []
  let isHeaded = false
  // A title above the first heading isn't a moment of its own.
  let isTitle = false
  for (const block of splitIntoBlocks(units)) {
    const before = moments.at(-1)
    const belongs: boolean | undefined =
      before && (isTitle || (!startsWithHeading(block) && (isHeaded || continuesMoment(before, block))))
    if (before && belongs) before.push(...block)
    else moments.push(block)
    isTitle = (isTitle || !belongs) && block.every(({ text }) => isHeading(text))
    // The text after a heading belongs to it, and so does a list after "Three good things:".
    isHeaded = announcesNextBlock(block)
  }
  return moments
}

/**
 * Joins units to Markdown again. After a full stop, the next unit follows on the same line. Without one, the unit was
 * probably a line of its own.
 */
export function joinTextUnits(units: TextUnit[]): string {
  const pieces = units.map(({ text, startsParagraph: isApart }, at) => {
    const before = units[at - 1]?.text
    if (before === undefined) return text
    const goesOn = /[.!?…。！？"”)]/.test(before.at(-1) ?? '') && !isHeading(text) && !isListItem(text)
    return `${isApart ? '\n\n' : goesOn ? ' ' : '\n'}${text}`
  })
  return pieces.join('')
}

const plainTextOf = (units: TextUnit[]) => units.map(({ text }) => markdownToText(text)).join(' ')
const countWords = (units: TextUnit[]) => analyzeText(plainTextOf(units)).words.length

const startsWithHeading = ([first]: TextUnit[]) => first !== undefined && isHeading(first.text)
const announcesNextBlock = (block: TextUnit[]) => {
  const last = block.at(-1)?.text ?? ''
  return isHeading(last) || /[:：,，]\s*$/.test(last)
}

/** A moment needs this many words before a new time of day, such as "in the evening", can begin another moment. */
const MIN_EPISODE_WORDS = 8

/**
 * Splits an entry into its paragraphs. A paragraph about a whole day is also split at each time of day, and a list of
 * events at each item.
 */
function splitIntoBlocks(units: TextUnit[]): TextUnit[][] {
  const blocks: TextUnit[][] = []
  let isListAnnounced = false
  for (const unit of units) {
    const block = blocks.at(-1)
    const isPart =
      startsLaterInDay.test(markdownToText(unit.text)) && block !== undefined && countWords(block) >= MIN_EPISODE_WORDS
    const isPoint = (isListItem(unit.text) || startsWithTime(unit.text)) && !isListAnnounced && describesEvent(unit)
    if (!block || unit.startsParagraph || isHeading(unit.text) || isPart || isPoint) blocks.push([unit])
    else block.push(unit)
    if (isHeading(unit.text)) isListAnnounced = nameFromHeading(markdownToText(unit.text)) !== null
    else if (!isListItem(unit.text)) isListAnnounced = /[:：]\s*$/.test(unit.text)
  }
  return blocks
}

/** Returns whether a text begins with a time, as in "18:00 football practice". */
const startsWithTime = (text: string) => removeLeadingTime(text) !== text

/**
 * Returns whether a list item describes an event, such as "Ran 5k by the river". "Milk" and "call the plumber" are no
 * events.
 */
function describesEvent({ text }: TextUnit): boolean {
  const { words, pursuits } = analyzeText(markdownToText(text))
  const isTask = /^\s*[-*+]\s+\[/.test(text)
  return (
    words.length > 2 &&
    !isTask &&
    (startsWithDiaryVerb(markdownToText(text)) || pursuits.size > 0 || findPeople(text).length > 0)
  )
}

/**
 * Number of units at the end of a moment that are compared with the next paragraph. In a very long entry, it would take
 * minutes to compare all of them each time.
 */
const MAX_COMPARED_UNITS = 40

function continuesMoment(before: TextUnit[], block: TextUnit[]): boolean {
  const next = analyzeText(plainTextOf(block))
  if (next.words.length === 0) return true // an image or a horizontal line
  if (block.every(({ text }) => isListItem(text) || startsWithTime(text)) && block.some(describesEvent)) return false
  const hasOwnMatter = next.pursuits.size > 0 || findPeople(next.text).length > 0
  const isLater = startsLaterInDay.test(next.text)
  if (next.words.length < (isLater ? MIN_EPISODE_WORDS : 12) && !hasOwnMatter) return true
  if (continuesPreviousText.test(next.text) && !isLater) return true
  return hasTopicOrPersonInCommon(analyzeText(plainTextOf(before.slice(-MAX_COMPARED_UNITS))), next)
}

function hasTopicOrPersonInCommon(earlier: AnalyzedText, next: AnalyzedText): boolean {
  const shared = [...next.pursuits].filter((pursuit) => earlier.pursuits.has(pursuit))
  const namesAgain = findPeople(next.text).some(({ name }) => earlier.text.includes(name.split(' ')[0] ?? name))
  return shared.length > 0 || namesAgain
}
