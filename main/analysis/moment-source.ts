/**
 * Lets a model divide an entry into moments without writing any of their text. The text is split into numbered units,
 * mostly sentences. The model returns the numbers that belong to each moment, and the moment gets exactly these parts
 * of the writer's own text.
 */

import type { Nodes, RootContent } from 'mdast'
import { removeEscapes } from '#shared/markdown/escapes.ts'
import { readMarkdown } from '#shared/markdown/read-markdown.ts'
import { splitSentences } from '#shared/sentences.ts'

/** A part of the text. `end` is the offset after its last character. */
interface Span {
  start: number
  end: number
}

/** A part of the text that is bold, italic or struck through. */
interface StyleSpan extends Span {
  marker: string
}

export interface SourceRange {
  first: number
  last: number
}

/**
 * The model left out a unit, used one twice, or used a number that doesn't exist. It gets the message, and can correct
 * its response once.
 */
export class InvalidMomentRangesError extends Error {
  override name = 'InvalidMomentRangesError'
}

export interface MomentSource {
  /**
   * The text as the model gets it: a JSON object per line for each unit. Empty lines are kept. Empty if there is no
   * text.
   */
  numbered: string
  /**
   * Adds to each moment its part of the text. Throws `InvalidMomentRangesError` unless each unit belongs to exactly one
   * moment. With `allowEmpty`, the model may also return no moments at all.
   */
  assemble<Moment extends { source_ranges: SourceRange[] }>(
    moments: Moment[],
    allowEmpty?: boolean,
  ): (Moment & { description: string })[]
}

export function prepareMomentSource(markdown: string): MomentSource {
  const parsedEntry = parseEntry(markdown)
  const units = parsedEntry.units
  return {
    numbered: units.map((unit) => toNumberedLine(markdown, units, unit)).join('\n'),
    assemble: (moments, allowEmpty = true) => {
      if (allowEmpty && moments.length === 0) return []
      const assignedIds = new Set<number>()
      const assembled = moments.map((moment) => {
        const spans = resolveRanges(units, moment.source_ranges, assignedIds)
        return { ...moment, description: renderMarkdown(markdown, parsedEntry, spans) }
      })
      const missing = units.map(({ id }) => id).filter((id) => !assignedIds.has(id))
      if (missing.length > 0) throw new InvalidMomentRangesError(`Unassigned source IDs: ${missing.join(', ')}`)
      return assembled
    },
  }
}

function toNumberedLine(markdown: string, units: Unit[], { id, start, end }: Unit): string {
  const line = JSON.stringify({ id, text: removeEscapes(markdown.slice(start, end)) })
  const previousUnit = units[id - 2]
  const isAfterEmptyLine =
    previousUnit && /\n[ \t]*\n/.test(markdown.slice(previousUnit.end, start).replace(/\r\n?/g, '\n'))
  return isAfterEmptyLine ? `\n${line}` : line
}

/**
 * Returns the parts of the text that the ranges stand for. Neighbouring units become one part, with the spaces and line
 * breaks between them.
 */
function resolveRanges(units: Unit[], ranges: SourceRange[], assignedIds: Set<number>): Span[] {
  const spans: Span[] = []
  let previousId = Number.NaN
  for (const { first, last } of ranges.toSorted((one, other) => one.first - other.first)) {
    if (first > last || last > units.length) {
      throw new InvalidMomentRangesError(`Invalid range ${first}–${last}; valid IDs are 1–${units.length}`)
    }
    for (const { start, end, id } of units.slice(first - 1, last)) {
      if (assignedIds.has(id)) throw new InvalidMomentRangesError(`Source ID ${id} was assigned more than once`)
      assignedIds.add(id)
      const previous = spans.at(-1)
      if (previous && previousId + 1 === id) previous.end = end
      else spans.push({ start, end })
      previousId = id
    }
  }
  return spans
}

/**
 * Matches the start of a text that Markdown would read as a list item, a heading or a quote, such as "- and home" or
 * "3. - 5. May". The match ends where a backslash prevents this.
 */
const LIST_HEADING_OR_QUOTE = /^(?:\d{1,9}(?=[.)]\s)|(?=(?:[-+*]|#{1,6})\s|>))/

/** Returns the Markdown of these parts. A part that begins or ends inside bold text gets its own bold markers. */
function renderMarkdown(markdown: string, { styles }: ParsedEntry, spans: Span[]): string {
  const passages = spans.map(({ start, end }) => {
    const stylesAtStart = styles.filter((style) => style.start < start && start < style.end - style.marker.length)
    const stylesAtEnd = styles.filter(
      (style) => style.start + style.marker.length <= end && end < style.end && start < end,
    )
    const joinMarkers = (styleSpans: StyleSpan[]) => styleSpans.map(({ marker }) => marker).join('')
    const passage = markdown.slice(start, end)
    const startsWithinLine = start > 0 && !/[\n\r]/.test(markdown.charAt(start - 1))
    return (
      joinMarkers(stylesAtStart) +
      (startsWithinLine ? passage.replace(LIST_HEADING_OR_QUOTE, '$&\\') : passage) +
      joinMarkers(stylesAtEnd.toReversed())
    )
  })
  return passages.join('\n\n')
}

/**
 * The smallest part of the text that can be assigned to a moment: a sentence of a paragraph, a list item, or any other
 * whole block.
 */
interface Unit extends Span {
  /** The number that the model gets, starting with 1. */
  id: number
}

interface ParsedEntry {
  units: Unit[]
  styles: StyleSpan[]
}

function parseEntry(markdown: string): ParsedEntry {
  const styles: StyleSpan[] = []
  const spans: Span[] = []
  for (const block of readMarkdown(markdown).children) {
    const inline = findInlineSpans(markdown, block)
    styles.push(...inline.styles)
    if (block.type === 'list') {
      // The unit begins at the start of the line, so that the item keeps its marker and its indentation.
      for (const item of block.children)
        spans.push({ ...getSpan(item), start: findLineStart(markdown, getSpan(item).start) })
    } else if (block.type === 'paragraph') spans.push(...splitParagraph(markdown, getSpan(block), inline))
    else spans.push(getSpan(block))
  }
  const units = addUncoveredText(markdown, spans).map((span, index) => ({ ...span, id: index + 1 }))
  return { units, styles }
}

interface InlineSpans {
  styles: StyleSpan[]
  /** Links, images and code, which must not be split. */
  atomic: Span[]
  /** Hard line breaks: a backslash or two spaces at the end of a line. */
  breaks: Span[]
}

function findInlineSpans(markdown: string, block: RootContent): InlineSpans {
  const inline: InlineSpans = { styles: [], atomic: [], breaks: [] }
  const visit = (node: Nodes) => {
    const span = getSpan(node)
    const addStyle = (length: number) => {
      inline.styles.push({ ...span, marker: markdown.slice(span.start, span.start + length) })
    }
    switch (node.type) {
      case 'strong':
      case 'delete':
        addStyle(2)
        break
      case 'emphasis':
        addStyle(1)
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

function splitParagraph(markdown: string, paragraph: Span, { styles, atomic, breaks }: InlineSpans): Span[] {
  const units: Span[] = []
  let cursor = paragraph.start
  for (const sentence of splitIntoSentenceSpans(markdown, paragraph)) {
    let { end } = sentence
    // Leave the backslash of a hard line break out of the sentence. At the end of a passage, it would be displayed.
    const lineBreak = breaks.find((one) => one.start < end && end <= one.end)
    if (lineBreak) end = sentence.start + markdown.slice(sentence.start, lineBreak.start).trimEnd().length
    if (end <= cursor) continue
    for (const { end: styleEnd, marker } of styles.toReversed()) {
      if (styleEnd - marker.length <= end && end < styleEnd) end = styleEnd
    }
    if (atomic.some((span) => span.start < end && end < span.end)) continue
    const start = skipSpacesAndBreaks(markdown, cursor, end, breaks)
    if (start === end) continue
    units.push({ start, end })
    cursor = end
  }
  return units
}

function* splitIntoSentenceSpans(markdown: string, { start, end }: Span): Generator<Span> {
  let sentenceStart = start
  for (const sentence of splitSentences(markdown.slice(start, end))) {
    yield { start: sentenceStart, end: sentenceStart + sentence.trimEnd().length }
    sentenceStart += sentence.length
  }
}

/** Returns the offset of the first character that is neither a space nor part of a hard line break. */
function skipSpacesAndBreaks(markdown: string, from: number, end: number, breaks: Span[]): number {
  let start = from
  while (start < end) {
    const lineBreak = breaks.find((one) => one.start <= start && start < one.end)
    if (lineBreak) start = lineBreak.end
    else if (/\s/.test(markdown.charAt(start))) start++
    else break
  }
  return Math.min(start, end)
}

/** Adds a unit for all text that is in none of the given ones, so that no text of the writer is lost. */
function addUncoveredText(markdown: string, units: Span[]): Span[] {
  const allSpans: Span[] = []
  let cursor = 0
  for (const unit of [...units, { start: markdown.length, end: markdown.length }]) {
    const uncovered = markdown.slice(cursor, unit.start)
    if (/[^\s\\]/.test(uncovered)) {
      allSpans.push({
        start: cursor + uncovered.length - uncovered.trimStart().length,
        end: cursor + uncovered.trimEnd().length,
      })
    }
    if (unit.start < unit.end) allSpans.push(unit)
    cursor = Math.max(cursor, unit.end)
  }
  return allSpans
}

function findLineStart(markdown: string, offset: number): number {
  let start = offset
  while (start > 0 && !/[\n\r]/.test(markdown.charAt(start - 1))) start--
  return start
}

function getSpan({ position }: Nodes): Span {
  return { start: position?.start.offset ?? 0, end: position?.end.offset ?? 0 }
}
