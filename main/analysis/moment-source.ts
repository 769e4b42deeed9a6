/**
 * Lets a model divide an entry into moments without writing any of their text. The text is split into numbered units,
 * mostly sentences. The model returns the numbers that belong to each moment, and the moment gets exactly these parts
 * of the writer's own text.
 */

import type { Nodes, RootContent } from 'mdast'
import { removeMarkdownEscapes } from '#shared/markdown/escapes.ts'
import { parseMarkdown } from '#shared/markdown/parse-markdown.ts'
import { splitSentences } from '#shared/sentences.ts'

/** A part of the text. `end` is the offset after its last character. */
interface Span {
  start: number
  end: number
}

/** A part of the text that is bold, italic or struck through. */
interface StyleSpan extends Span {
  /** The Markdown syntax before and after the text, such as "**". */
  marker: string
  /** Where the text between the two markers begins and ends. */
  textStart: number
  textEnd: number
}

export interface SourceRange {
  first: number
  last: number
}

/**
 * Thrown if the model hasn't assigned each numbered unit of the text, such as a sentence, to exactly one moment, or if
 * it has used a number that doesn't exist. The model gets the message, and can correct its response once.
 */
export class InvalidMomentRangesError extends Error {
  override name = 'InvalidMomentRangesError'
}

export interface MomentSource {
  /**
   * The entry's text for the model. Each line contains one numbered unit as JSON, such as a sentence. Where the entry
   * has an empty line, this text has one, too. It is an empty string if the entry has no text.
   */
  numbered: string
  /**
   * Gives each moment its part of the text as `description`. Throws `InvalidMomentRangesError` unless each numbered
   * unit of the text belongs to exactly one moment. With `allowEmpty`, the model may also return no moments at all.
   */
  assemble<Moment extends { source_ranges: SourceRange[] }>(
    moments: Moment[],
    allowEmpty?: boolean,
  ): (Moment & { description: string })[]
}

export function prepareMomentSource(markdown: string): MomentSource {
  const entry = parseEntry(markdown)
  const numberedLines = entry.units.map((unit, index) => toNumberedJsonLine(markdown, unit, entry.units[index - 1]))
  return {
    numbered: numberedLines.join('\n'),
    assemble: (moments, allowEmpty = true) =>
      allowEmpty && moments.length === 0 ? [] : addDescriptions(markdown, entry, moments),
  }
}

/** Gives each moment its part of the text as `description`. Throws unless all of the text is used exactly once. */
function addDescriptions<Moment extends { source_ranges: SourceRange[] }>(
  markdown: string,
  { units, styles }: ParsedEntry,
  moments: Moment[],
): (Moment & { description: string })[] {
  const assignedIds = new Set<number>()
  const describedMoments = moments.map((moment) => {
    const momentUnits = assignUnits(units, moment.source_ranges, assignedIds)
    const spans = mergeNeighbouringUnits(momentUnits)
    const passages = spans.map((span) => renderPassage(markdown, span, styles))
    return { ...moment, description: passages.join('\n\n') }
  })
  const missingIds = units.map(({ id }) => id).filter((id) => !assignedIds.has(id))
  if (missingIds.length > 0) throw new InvalidMomentRangesError(`Unassigned source IDs: ${missingIds.join(', ')}`)
  return describedMoments
}

function toNumberedJsonLine(markdown: string, { id, start, end }: Unit, previousUnit: Unit | undefined): string {
  const line = JSON.stringify({ id, text: removeMarkdownEscapes(markdown.slice(start, end)) })
  if (!previousUnit) return line
  const textBetween = markdown.slice(previousUnit.end, start).replace(/\r\n?/g, '\n')
  const hasEmptyLine = /\n[ \t]*\n/.test(textBetween)
  return hasEmptyLine ? `\n${line}` : line
}

/**
 * Returns the numbered units (such as sentences) that are in these ranges, in the order of the text. Throws if a range
 * is invalid, or if a unit already belongs to a moment.
 */
function assignUnits(units: Unit[], ranges: SourceRange[], assignedIds: Set<number>): Unit[] {
  const assignedUnits: Unit[] = []
  for (const { first, last } of ranges.toSorted((a, b) => a.first - b.first)) {
    if (first > last || last > units.length) {
      throw new InvalidMomentRangesError(`Invalid range ${first}–${last}; valid IDs are 1–${units.length}`)
    }
    for (const unit of units.slice(first - 1, last)) {
      if (assignedIds.has(unit.id)) {
        throw new InvalidMomentRangesError(`Source ID ${unit.id} was assigned more than once`)
      }
      assignedIds.add(unit.id)
      assignedUnits.push(unit)
    }
  }
  return assignedUnits
}

/** Combines neighbouring units into one span, so that the spaces and line breaks between them are kept. */
function mergeNeighbouringUnits(units: Unit[]): Span[] {
  const spans: Span[] = []
  let previousId = 0
  for (const { id, start, end } of units) {
    const previousSpan = spans.at(-1)
    if (previousSpan && id === previousId + 1) previousSpan.end = end
    else spans.push({ start, end })
    previousId = id
  }
  return spans
}

/** Returns the Markdown of a part of the text. If it begins or ends inside bold text, it gets its own bold markers. */
function renderPassage(markdown: string, { start, end }: Span, styles: StyleSpan[]): string {
  const stylesOpenedBefore = styles.filter((style) => style.start < start && start < style.textEnd)
  const stylesClosedAfter = styles.filter((style) => style.textStart <= end && end < style.end)
  const openingMarkers = stylesOpenedBefore.map(({ marker }) => marker)
  const closingMarkers = stylesClosedAfter.map(({ marker }) => marker).toReversed()
  const passage = markdown.slice(start, end)
  const startsWithinLine = start > 0 && !/[\n\r]/.test(markdown.charAt(start - 1))
  const escapedPassage = startsWithinLine ? escapeBlockSyntax(passage) : passage
  return [...openingMarkers, escapedPassage, ...closingMarkers].join('')
}

/**
 * Escapes the start of a text that Markdown would read as a list item, a heading or a quote, such as "- and home" or
 * "3. - 5. May".
 */
function escapeBlockSyntax(text: string): string {
  const listNumber = /^\d{1,9}(?=[.)]\s)/.exec(text)?.[0]
  if (listNumber) return `${listNumber}\\${text.slice(listNumber.length)}`
  const isBulletHeadingOrQuote = /^(?:[-+*]\s|#{1,6}\s|>)/.test(text)
  return isBulletHeadingOrQuote ? `\\${text}` : text
}

/**
 * The smallest part of the text that can be assigned to a moment: a sentence of a paragraph, a list item, or any other
 * whole block.
 */
interface Unit extends Span {
  /** The number by which the model refers to this unit. The first unit of the text has the number 1. */
  id: number
}

interface ParsedEntry {
  units: Unit[]
  styles: StyleSpan[]
}

function parseEntry(markdown: string): ParsedEntry {
  const styles: StyleSpan[] = []
  const spans: Span[] = []
  for (const block of parseMarkdown(markdown).children) {
    const inline = findInlineSpans(markdown, block)
    styles.push(...inline.styles)
    if (block.type === 'list') spans.push(...block.children.map((item) => extendToLineStart(markdown, getSpan(item))))
    else if (block.type === 'paragraph') spans.push(...splitParagraph(markdown, getSpan(block), inline))
    else spans.push(getSpan(block))
  }
  const units = addSpansForGaps(markdown, spans).map((span, index) => ({ ...span, id: index + 1 }))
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
    const addStyle = (markerLength: number) => {
      const textStart = span.start + markerLength
      const textEnd = span.end - markerLength
      inline.styles.push({ ...span, marker: markdown.slice(span.start, textStart), textStart, textEnd })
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

/** Returns the sentences of a paragraph. A sentence that ends inside a link is combined with the next one. */
function splitParagraph(markdown: string, paragraph: Span, inline: InlineSpans): Span[] {
  const units: Span[] = []
  let previousEnd = paragraph.start
  for (const end of findSentenceEnds(markdown, paragraph, inline)) {
    const start = skipSpacesAndBreaks(markdown, previousEnd, end, inline.breaks)
    if (start < end) {
      units.push({ start, end })
      previousEnd = end
    }
  }
  return units
}

/** Returns the offsets at which a paragraph may be split. Sentences that end inside a link are left out. */
function findSentenceEnds(markdown: string, paragraph: Span, { styles, atomic, breaks }: InlineSpans): number[] {
  const ends: number[] = []
  for (const sentence of splitIntoSentenceSpans(markdown, paragraph)) {
    const textEnd = getEndWithoutHardBreak(markdown, sentence, breaks)
    const end = getEndWithClosingMarkers(textEnd, styles)
    const isInsideLink = atomic.some((span) => span.start < end && end < span.end)
    if (!isInsideLink) ends.push(end)
  }
  return ends
}

/**
 * Returns the end of a sentence. A hard line break at its end isn't included, because the backslash of the break would
 * be displayed at the end of a passage.
 */
function getEndWithoutHardBreak(markdown: string, { start, end }: Span, breaks: Span[]): number {
  const hardBreakAtEnd = breaks.find((span) => span.start < end && end <= span.end)
  if (!hardBreakAtEnd) return end
  const textBeforeBreak = markdown.slice(start, hardBreakAtEnd.start).trimEnd()
  return start + textBeforeBreak.length
}

/** Returns the end of a sentence, including the closing markers of bold or italic text that directly follow it. */
function getEndWithClosingMarkers(sentenceEnd: number, styles: StyleSpan[]): number {
  let end = sentenceEnd
  const innermostFirst = styles.toReversed()
  for (const style of innermostFirst) {
    const isAtClosingMarker = style.textEnd <= end && end < style.end
    if (isAtClosingMarker) end = style.end
  }
  return end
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
    const hardBreak = breaks.find((span) => span.start <= start && start < span.end)
    if (hardBreak) start = hardBreak.end
    else if (/\s/.test(markdown.charAt(start))) start++
    else break
  }
  return Math.min(start, end)
}

/** Adds spans for the text that the given spans don't cover, so that no text of the writer is lost. */
function addSpansForGaps(markdown: string, spans: Span[]): Span[] {
  const allSpans: Span[] = []
  let coveredUntil = 0
  for (const span of spans) {
    allSpans.push(...findTextInGap(markdown, { start: coveredUntil, end: span.start }))
    if (span.start < span.end) allSpans.push(span)
    coveredUntil = Math.max(coveredUntil, span.end)
  }
  allSpans.push(...findTextInGap(markdown, { start: coveredUntil, end: markdown.length }))
  return allSpans
}

/**
 * A gap is a part of the Markdown that no other span covers. Returns a list with the span of the text in the gap,
 * without the spaces around the text. The list is empty if the gap contains no text.
 */
function findTextInGap(markdown: string, { start, end }: Span): Span[] {
  const gap = markdown.slice(start, end)
  const textWithoutHardBreaks = gap.replaceAll('\\', '').trim()
  if (!textWithoutHardBreaks) return []
  const leadingSpaces = gap.length - gap.trimStart().length
  return [{ start: start + leadingSpaces, end: start + gap.trimEnd().length }]
}

/** Extends a span to the start of its first line, so that a list item keeps its marker and its indentation. */
function extendToLineStart(markdown: string, { start, end }: Span): Span {
  let lineStart = start
  while (lineStart > 0 && !/[\n\r]/.test(markdown.charAt(lineStart - 1))) lineStart--
  return { start: lineStart, end }
}

function getSpan({ position }: Nodes): Span {
  return { start: position?.start.offset ?? 0, end: position?.end.offset ?? 0 }
}
