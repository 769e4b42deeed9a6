import { beginsLater, beginsOn, isDeed } from '../words/turns.ts'
import { isHeading, isListItem, plainText } from './markdown.ts'
import { nameOfHeading, withoutTime } from './naming.ts'
import { type Passage, read } from './passage.ts'
import { peopleIn } from './people.ts'

/** A sentence, list item or other piece of a page, as the program numbers them. */
export interface Unit {
  id: number
  text: string
  /** An empty line stands before it. */
  isApart: boolean
}

/** Cuts a page where it turns to another matter. Every unit goes into exactly one moment, in the order of the page. */
export function cutIntoMoments(units: Unit[]): Unit[][] {
  const moments: Unit[][] = []
  let isHeaded = false
  // A title in front of the first heading is no moment by itself.
  let isTitle = false
  for (const block of blocksOf(units)) {
    const before = moments.at(-1)
    const belongs: boolean | undefined =
      before && (isTitle || (!startsAfresh(block) && (isHeaded || goesOn(before, block))))
    if (before && belongs) before.push(...block)
    else moments.push(block)
    isTitle = (isTitle || !belongs) && block.every(({ text }) => isHeading(text))
    // What a heading or "Three good things:" announces belongs to it.
    isHeaded = announces(block)
  }
  return moments
}

/** The Markdown that the units were cut from. A line may end without a full stop; a sentence may be cut after "Mrs.". */
export function markdownOf(units: Unit[]): string {
  const pieces = units.map(({ text, isApart }, at) => {
    const before = units[at - 1]?.text
    if (before === undefined) return text
    const goesOn = /[.!?…。！？"”)]/.test(before.at(-1) ?? '') && !isHeading(text) && !isListItem(text)
    return `${isApart ? '\n\n' : goesOn ? ' ' : '\n'}${text}`
  })
  return pieces.join('')
}

const textOf = (units: Unit[]) => units.map(({ text }) => plainText(text)).join(' ')
const wordCount = (units: Unit[]) => read(textOf(units)).words.length

const startsAfresh = ([first]: Unit[]) => first !== undefined && isHeading(first.text)
const announces = (block: Unit[]) => {
  const last = block.at(-1)?.text ?? ''
  return isHeading(last) || /[:：,，]\s*$/.test(last)
}

/** Shorter stretches are steps of one episode. */
const WORDS_OF_AN_EPISODE = 8

/** Paragraphs; and within one that tells a whole day, its parts. A list of events is a day in points. */
function blocksOf(units: Unit[]): Unit[][] {
  const blocks: Unit[][] = []
  let isListAnnounced = false
  for (const unit of units) {
    const block = blocks.at(-1)
    const isPart =
      beginsLater.test(plainText(unit.text)) && block !== undefined && wordCount(block) >= WORDS_OF_AN_EPISODE
    const isPoint = (isListItem(unit.text) || isTimed(unit.text)) && !isListAnnounced && isEvent(unit)
    if (!block || unit.isApart || isHeading(unit.text) || isPart || isPoint) blocks.push([unit])
    else block.push(unit)
    if (isHeading(unit.text)) isListAnnounced = nameOfHeading(plainText(unit.text)) !== null
    else if (!isListItem(unit.text)) isListAnnounced = /[:：]\s*$/.test(unit.text)
  }
  return blocks
}

/** "18:00 football practice" */
const isTimed = (text: string) => withoutTime(text) !== text

/** "Ran 5k by the river" is an event, "milk" and "call the plumber" are not. */
function isEvent({ text }: Unit): boolean {
  const { words, pursuits } = read(plainText(text))
  const isTask = /^\s*[-*+]\s+\[/.test(text)
  return words.length > 2 && !isTask && (isDeed(plainText(text)) || pursuits.size > 0 || peopleIn(text).length > 0)
}

/** Pieces of a moment that the next paragraph may go on with. To read all of a very long one each time takes minutes. */
const STILL_IN_MIND = 40

function goesOn(before: Unit[], block: Unit[]): boolean {
  const next = read(textOf(block))
  if (next.words.length === 0) return true // a picture or a line
  if (block.every(({ text }) => isListItem(text) || isTimed(text)) && block.some(isEvent)) return false
  const hasOwnMatter = next.pursuits.size > 0 || peopleIn(next.text).length > 0
  const isLater = beginsLater.test(next.text)
  if (next.words.length < (isLater ? WORDS_OF_AN_EPISODE : 12) && !hasOwnMatter) return true
  if (beginsOn.test(next.text) && !isLater) return true
  return isSameMatter(read(textOf(before.slice(-STILL_IN_MIND))), next)
}

function isSameMatter(earlier: Passage, next: Passage): boolean {
  const shared = [...next.pursuits].filter((pursuit) => earlier.pursuits.has(pursuit))
  const namesAgain = peopleIn(next.text).some(({ name }) => earlier.text.includes(name.split(' ')[0] ?? name))
  return shared.length > 0 || namesAgain
}
