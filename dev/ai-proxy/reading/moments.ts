import { CONTINUATION, LATER_IN_DAY, startsWithDiaryVerb } from '../words/sentence-starts.ts'
import { type AnalyzedText, analyzeText } from './analyzed-text.ts'
import { isHeading, isListItem, markdownToText } from './markdown.ts'
import { nameFromHeading, removeLeadingTime } from './moment-names.ts'
import { findPeople } from './people.ts'

/** A sentence, a list item or another piece of an entry, with the number that the program gave it. */
export interface TextUnit {
  id: number
  text: string
  /** Whether there is an empty line before this text. */
  startsParagraph: boolean
}

/**
 * Splits an entry into moments. A new moment begins where the subject changes. Every unit becomes part of exactly one
 * moment, in the order of the entry.
 */
export function splitIntoMoments(units: TextUnit[]): TextUnit[][] {
  const moments: TextUnit[][] = []
  let hasOnlyHeadings = false // whether the last moment contains no other text yet
  for (const block of splitIntoBlocks(units)) {
    const lastMoment = moments.at(-1)
    const isHeadingBlock = block.every(({ text }) => isHeading(text))
    if (lastMoment && (hasOnlyHeadings || belongsToMoment(lastMoment, block))) {
      lastMoment.push(...block)
      hasOnlyHeadings &&= isHeadingBlock
    } else {
      moments.push(block)
      hasOnlyHeadings = isHeadingBlock
    }
  }
  return moments
}

function belongsToMoment(moment: TextUnit[], block: TextUnit[]): boolean {
  if (startsWithHeading(block)) return false
  return announcesNextBlock(moment) || continuesMoment(moment, block)
}

/** Joins parts of an entry with the spaces and line breaks that were probably between them. */
export const joinTextUnits = (units: TextUnit[]) =>
  units.map((unit, index) => separatorBetween(units[index - 1], unit) + unit.text).join('')

function separatorBetween(previous: TextUnit | undefined, { text, startsParagraph }: TextUnit): string {
  if (!previous) return ''
  if (startsParagraph) return '\n\n'
  // If the previous unit doesn't end with a full stop, it was probably a line of its own.
  const endsWithFullStop = /[.!?…。！？"”)]$/.test(previous.text)
  return endsWithFullStop && !isHeading(text) && !isListItem(text) ? ' ' : '\n'
}

const plainTextOf = (units: TextUnit[]) => units.map(({ text }) => markdownToText(text)).join(' ')
const countWords = (units: TextUnit[]) => analyzeText(plainTextOf(units)).words.length

const startsWithHeading = ([first]: TextUnit[]) => first !== undefined && isHeading(first.text)

/**
 * Returns whether the end of a text introduces the block after it. Headings do this, and texts such as "Three good
 * things:".
 */
function announcesNextBlock(units: TextUnit[]): boolean {
  const lastText = units.at(-1)?.text ?? ''
  return isHeading(lastText) || /[:：,，]\s*$/.test(lastText)
}

/**
 * Splits an entry into its paragraphs. A paragraph about a whole day is also split at each time of day, and a list of
 * events at each item.
 */
function splitIntoBlocks(units: TextUnit[]): TextUnit[][] {
  const blocks: TextUnit[][] = []
  let isListAnnounced = false // whether the items of a list belong to the heading or sentence above them
  for (const unit of units) {
    const lastBlock = blocks.at(-1)
    if (!lastBlock || startsNewBlock(unit, lastBlock, isListAnnounced)) blocks.push([unit])
    else lastBlock.push(unit)
    if (!isListItem(unit.text)) isListAnnounced = announcesList(unit.text)
  }
  return blocks
}

/**
 * Returns whether a text introduces the list below it. Such a text is a sentence with a colon at its end, or a heading
 * that isn't only a date.
 */
function announcesList(text: string): boolean {
  if (isHeading(text)) return nameFromHeading(markdownToText(text)) !== null
  return /[:：]\s*$/.test(text)
}

/**
 * A new time of day, such as "in the evening", begins another moment only if the current moment has at least this many
 * words.
 */
const MIN_EPISODE_WORDS = 8

function startsNewBlock(unit: TextUnit, lastBlock: TextUnit[], isListAnnounced: boolean): boolean {
  if (unit.startsParagraph || isHeading(unit.text)) return true
  const isLaterInDay = LATER_IN_DAY.test(markdownToText(unit.text))
  if (isLaterInDay && countWords(lastBlock) >= MIN_EPISODE_WORDS) return true
  const isItem = isListItem(unit.text) || startsWithTime(unit.text)
  return isItem && !isListAnnounced && describesEvent(unit)
}

/** Returns whether a text begins with a time, as in "18:00 football practice". */
const startsWithTime = (text: string) => removeLeadingTime(text) !== text

/**
 * Returns whether a list item describes an event, such as "Ran 5k by the river". "Milk" and "call the plumber" are no
 * events.
 */
function describesEvent({ text }: TextUnit): boolean {
  const plainText = markdownToText(text)
  const { words, topics } = analyzeText(plainText)
  const hasCheckbox = /^\s*[-*+]\s+\[/.test(text)
  if (words.length <= 2 || hasCheckbox) return false
  return startsWithDiaryVerb(plainText) || topics.size > 0 || findPeople(text).length > 0
}

/** A paragraph with fewer words belongs to the moment before it, unless it mentions a topic or a person. */
const MIN_PARAGRAPH_WORDS = 12

/**
 * Only this many units at the end of a moment are compared with the next paragraph. In a very long entry, it would take
 * minutes to compare all units of the moment with each paragraph.
 */
const MAX_COMPARED_UNITS = 40

/** Returns whether a block is still about the same subject as the moment before it. */
function continuesMoment(moment: TextUnit[], block: TextUnit[]): boolean {
  const next = analyzeText(plainTextOf(block))
  if (next.words.length === 0) return true // an image or a horizontal line
  const isList = block.every(({ text }) => isListItem(text) || startsWithTime(text))
  if (isList && block.some(describesEvent)) return false
  if (isShortRemark(next)) return true
  if (CONTINUATION.test(next.original) && !LATER_IN_DAY.test(next.original)) return true
  const endOfMoment = analyzeText(plainTextOf(moment.slice(-MAX_COMPARED_UNITS)))
  return hasTopicOrPersonInCommon(endOfMoment, next)
}

/** Returns whether a text is too short for a moment of its own, and mentions no topic and no person. */
function isShortRemark({ original, words, topics }: AnalyzedText): boolean {
  const minWords = LATER_IN_DAY.test(original) ? MIN_EPISODE_WORDS : MIN_PARAGRAPH_WORDS
  if (words.length >= minWords) return false
  return topics.size === 0 && findPeople(original).length === 0
}

function hasTopicOrPersonInCommon(earlier: AnalyzedText, next: AnalyzedText): boolean {
  const hasCommonTopic = [...next.topics].some((topic) => earlier.topics.has(topic))
  if (hasCommonTopic) return true
  return findPeople(next.original).some(({ name }) => {
    const [firstName = name] = name.split(' ')
    return earlier.original.includes(firstName)
  })
}
