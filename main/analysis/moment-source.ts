/**
 * A model cuts an entry into moments, but never writes a word of them: the text is numbered sentence by sentence, the model
 * says which numbers belong to which moment, and each moment gets exactly those passages of the writer's own text.
 */

import type { Nodes, RootContent } from 'mdast'
import { removeEscapes } from '#shared/markdown/escapes.ts'
import { readMarkdown } from '#shared/markdown/read-markdown.ts'
import { splitSentences } from '#shared/sentences.ts'

/** Offsets into the text; the end is the first that no longer belongs to it. */
interface Span {
  start: number
  end: number
}

/** Bold, italic or struck through. */
interface StyleSpan extends Span {
  marker: string
}

export interface SourceRange {
  first: number
  last: number
}

/** The model left out or repeated a number, or named one that is not there. It is told so, and may try once more. */
export class InvalidMomentRangesError extends Error {
  override name = 'InvalidMomentRangesError'
}

export interface MomentSource {
  /** One line of JSON a unit, with an empty line where the text has one. Empty for a text without words. */
  numbered: string
  /**
   * Gives each moment its part of the text. Fails unless every unit belongs to exactly one of them; only a first answer may
   * say that there are no moments at all.
   */
  assemble<Moment extends { source_ranges: SourceRange[] }>(
    moments: Moment[],
    allowEmpty?: boolean,
  ): (Moment & { description: string })[]
}

export function prepareMomentSource(markdown: string): MomentSource {
  const page = readPage(markdown)
  const units = page.units
  return {
    numbered: units.map((unit) => numberedLine(markdown, units, unit)).join('\n'),
    assemble: (moments, allowEmpty = true) => {
      if (allowEmpty && moments.length === 0) return []
      const assigned = new Set<number>()
      const assembled = moments.map((moment) => {
        const spans = joinRanges(units, moment.source_ranges, assigned)
        return { ...moment, description: renderPassages(markdown, page, spans) }
      })
      const missing = units.map(({ id }) => id).filter((id) => !assigned.has(id))
      if (missing.length > 0) throw new InvalidMomentRangesError(`Unassigned source IDs: ${missing.join(', ')}`)
      return assembled
    },
  }
}

function numberedLine(markdown: string, units: Unit[], { id, start, end }: Unit): string {
  const line = JSON.stringify({ id, text: removeEscapes(markdown.slice(start, end)) })
  const before = units[id - 2]
  const isApart = before && /\n[ \t]*\n/.test(markdown.slice(before.end, start).replace(/\r\n?/g, '\n'))
  return isApart ? `\n${line}` : line
}

/** Neighbouring units come back with what stands between them. */
function joinRanges(units: Unit[], ranges: SourceRange[], assigned: Set<number>): Span[] {
  const spans: Span[] = []
  let previousId = Number.NaN
  for (const { first, last } of ranges.toSorted((one, other) => one.first - other.first)) {
    if (first > last || last > units.length) {
      throw new InvalidMomentRangesError(`Invalid range ${first}–${last}; valid IDs are 1–${units.length}`)
    }
    for (const { start, end, id } of units.slice(first - 1, last)) {
      if (assigned.has(id)) throw new InvalidMomentRangesError(`Source ID ${id} was assigned more than once`)
      assigned.add(id)
      const previous = spans.at(-1)
      if (previous && previousId + 1 === id) previous.end = end
      else spans.push({ start, end })
      previousId = id
    }
  }
  return spans
}

/** Up to its sign. "- and home" and "3. - 5. May" would become one at the beginning of a passage. */
const LIST_HEADING_OR_QUOTE = /^(?:\d{1,9}(?=[.)]\s)|(?=(?:[-+*]|#{1,6})\s|>))/

/** A passage cut out of bold words is bold by itself. */
function renderPassages(markdown: string, { styles }: Page, spans: Span[]): string {
  const passages = spans.map(({ start, end }) => {
    const opening = styles.filter((style) => style.start < start && start < style.end - style.marker.length)
    const closing = styles.filter((style) => style.start + style.marker.length <= end && end < style.end && start < end)
    const marks = (some: StyleSpan[]) => some.map(({ marker }) => marker).join('')
    const words = markdown.slice(start, end)
    const isFromWithinLine = start > 0 && !/[\n\r]/.test(markdown.charAt(start - 1))
    return (
      marks(opening) +
      (isFromWithinLine ? words.replace(LIST_HEADING_OR_QUOTE, '$&\\') : words) +
      marks(closing.toReversed())
    )
  })
  return passages.join('\n\n')
}

/** What can be given to a moment: a sentence of a paragraph, an item of a list, or any other block as a whole. */
interface Unit extends Span {
  /** From 1. */
  id: number
}

interface Page {
  units: Unit[]
  styles: StyleSpan[]
}

function readPage(markdown: string): Page {
  const styles: StyleSpan[] = []
  const spans: Span[] = []
  for (const block of readMarkdown(markdown).children) {
    const inline = collectInline(markdown, block)
    styles.push(...inline.styles)
    if (block.type === 'list') {
      // With its line's start, so that it keeps its marker and its place among other items.
      for (const item of block.children)
        spans.push({ ...spanOf(item), start: startOfLine(markdown, spanOf(item).start) })
    } else if (block.type === 'paragraph') spans.push(...cutIntoSentences(markdown, spanOf(block), inline))
    else spans.push(spanOf(block))
  }
  const units = addWhatIsLeft(markdown, spans).map((span, index) => ({ ...span, id: index + 1 }))
  return { units, styles }
}

interface InlineSpans {
  styles: StyleSpan[]
  /** No unit may end inside. */
  atomic: Span[]
  /** Line breaks that were written as such. */
  breaks: Span[]
}

function collectInline(markdown: string, block: RootContent): InlineSpans {
  const inline: InlineSpans = { styles: [], atomic: [], breaks: [] }
  const visit = (node: Nodes) => {
    const span = spanOf(node)
    const style = (length: number) => {
      inline.styles.push({ ...span, marker: markdown.slice(span.start, span.start + length) })
    }
    switch (node.type) {
      case 'strong':
      case 'delete':
        style(2)
        break
      case 'emphasis':
        style(1)
        break
      case 'link':
      case 'image':
      case 'inlineCode':
        inline.atomic.push(span)
        break
      case 'break':
        inline.breaks.push(span)
    }
    if ('children' in node) for (const child of node.children) visit(child)
  }
  visit(block)
  return inline
}

function cutIntoSentences(markdown: string, paragraph: Span, { styles, atomic, breaks }: InlineSpans): Span[] {
  const units: Span[] = []
  let cursor = paragraph.start
  for (const sentence of sentencesIn(markdown, paragraph)) {
    let { end } = sentence
    // The backslash of a line break belongs to no sentence: alone at the end of a passage it would be seen.
    const lineBreak = breaks.find((one) => one.start < end && end <= one.end)
    if (lineBreak) end = sentence.start + markdown.slice(sentence.start, lineBreak.start).trimEnd().length
    if (end <= cursor) continue
    for (const { end: styleEnd, marker } of styles.toReversed()) {
      if (styleEnd - marker.length <= end && end < styleEnd) end = styleEnd
    }
    if (atomic.some((span) => span.start < end && end < span.end)) continue
    const start = startOfWords(markdown, cursor, end, breaks)
    if (start === end) continue
    units.push({ start, end })
    cursor = end
  }
  return units
}

function* sentencesIn(markdown: string, { start, end }: Span): Generator<Span> {
  let sentenceStart = start
  for (const sentence of splitSentences(markdown.slice(start, end))) {
    yield { start: sentenceStart, end: sentenceStart + sentence.trimEnd().length }
    sentenceStart += sentence.length
  }
}

/** The first offset that is neither blank nor part of a line break. */
function startOfWords(markdown: string, from: number, end: number, breaks: Span[]): number {
  let start = from
  while (start < end) {
    const lineBreak = breaks.find((one) => one.start <= start && start < one.end)
    if (lineBreak) start = lineBreak.end
    else if (/\s/.test(markdown.charAt(start))) start++
    else break
  }
  return Math.min(start, end)
}

/** Whatever the rules above passed over is still the writer's text. */
function addWhatIsLeft(markdown: string, units: Span[]): Span[] {
  const complete: Span[] = []
  let cursor = 0
  for (const unit of [...units, { start: markdown.length, end: markdown.length }]) {
    const left = markdown.slice(cursor, unit.start)
    if (/[^\s\\]/.test(left)) {
      complete.push({ start: cursor + left.length - left.trimStart().length, end: cursor + left.trimEnd().length })
    }
    if (unit.start < unit.end) complete.push(unit)
    cursor = Math.max(cursor, unit.end)
  }
  return complete
}

function startOfLine(markdown: string, offset: number): number {
  let start = offset
  while (start > 0 && !/[\n\r]/.test(markdown.charAt(start - 1))) start--
  return start
}

function spanOf({ position }: Nodes): Span {
  return { start: position?.start.offset ?? 0, end: position?.end.offset ?? 0 }
}
