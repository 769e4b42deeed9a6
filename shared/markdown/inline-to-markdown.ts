/**
 * Converts the text of a block, with its links, code and styles, to Markdown. Parsing the Markdown returns the text
 * that the user typed. Characters are only escaped where they would be read as Markdown syntax.
 *
 * Some things can't be expressed in Markdown, and are changed:
 *
 * - Line breaks in headings and table cells become spaces.
 * - More than three spaces at the beginning of a text become three.
 * - If Markdown wouldn't recognise where bold text begins or ends, fewer characters are bold.
 */

import { contentToText } from '../entry-document.ts'

/**
 * The part of the Markdown that the text belongs to: normal lines, a heading, a table cell or a link. Only "lines" can
 * contain line breaks.
 */
type Context = 'lines' | 'heading' | 'cell' | 'link'

/** Takes the place of a link or a piece of code while the text around it is escaped. */
const PLACEHOLDER = '\ufffc'

const STYLE_DELIMITERS = { bold: '**', strike: '~~', italic: '*' }

interface Range {
  start: number
  end: number
}

interface StyledRange extends Range {
  delimiter: string
}

interface InlineText {
  text: string
  /**
   * In `text`, each link and each piece of code is replaced by a placeholder character. This map contains their
   * Markdown, by the position of the placeholder.
   */
  placeholders: Map<number, string>
  styledRanges: StyledRange[]
  urls: Range[]
}

interface InlineItem {
  type?: string
  text?: string
  styles?: Record<string, unknown>
  href?: string
  content?: unknown
}

const LINE_BREAKS_AT_EDGES = /^(?:[ \t]*\\\n)+|(?:\\\n[ \t]*)+$/g
/** Matches at least four spaces, or a tab, at the beginning of a text. Markdown reads such a line as code. */
const CODE_INDENTATION = /^(?: {4}| {0,3}\t)[ \t]*/

export function inlineToMarkdown(content: unknown, context: Context = 'lines'): string {
  const inline = flattenContent(content)
  const markdown = insertSyntax(inline, findEscapes(inline, context), context)
  if (context === 'cell') return markdown.trim().replaceAll('|', '\\|')
  // A line break is written as a backslash at the end of the line. At the beginning or end of a text, this backslash
  // would be visible, so remove the line breaks there.
  return markdown.replace(LINE_BREAKS_AT_EDGES, '').replace(CODE_INDENTATION, '   ')
}

/** Collects the text of all inline items, and the positions of the styles, links and URLs in this text. */
function flattenContent(content: unknown): InlineText {
  const inline: InlineText = { text: '', placeholders: new Map(), styledRanges: [], urls: [] }
  addContent(inline, content)
  const { text } = inline
  inline.urls = Array.from(text.matchAll(URL_PATTERN), ({ index, 0: url }) => ({
    start: index,
    end: index + url.length,
  }))
  const validRanges = inline.styledRanges.map((range) =>
    trimToValidStyleEdges(text, excludePartialUrls(inline.urls, range)),
  )
  inline.styledRanges = nestRanges(validRanges)
  return inline
}

/**
 * Converts the text to Markdown. Inserts backslashes and the delimiters of styles, and replaces line breaks and the
 * placeholders of links and code with their Markdown.
 */
function insertSyntax(inline: InlineText, escapes: Set<number>, context: Context): string {
  const { text, placeholders, styledRanges, urls } = inline
  const delimiters = getDelimitersByOffset(styledRanges)
  const urlEnds = new Set(urls.map(({ end }) => end))
  const isAfterUrl = (offset: number) => urlEnds.has(offset) || beginsWithUrl(placeholders.get(offset - 1))
  const lineBreaks = findOffsets(text, /\n/g)
  const characterToMarkdown = (offset: number): string => {
    const character = text.charAt(offset)
    if (character === '\n') return lineBreakToMarkdown(context, isAfterUrl(offset))
    return placeholders.get(offset) ?? character
  }
  const offsets = new Set([...delimiters.keys(), ...escapes, ...placeholders.keys(), ...lineBreaks])
  let markdown = ''
  let copiedUntil = 0
  for (const offset of [...offsets].sort((a, b) => a - b)) {
    const unchangedText = text.slice(copiedUntil, offset)
    const delimiter = delimiters.get(offset) ?? ''
    const backslash = escapes.has(offset) ? '\\' : ''
    markdown += unchangedText + delimiter + backslash + characterToMarkdown(offset)
    copiedUntil = offset + 1
  }
  return markdown + text.slice(copiedUntil)
}

const beginsWithUrl = (markdown = '') => /^(?:http|www)/i.test(markdown)

/** Returns the delimiters to insert at each position, such as "**" at the beginning and the end of bold text. */
function getDelimitersByOffset(styledRanges: StyledRange[]): Map<number, string> {
  const delimiters = new Map<number, string>()
  for (const { start, delimiter } of styledRanges) delimiters.set(start, (delimiters.get(start) ?? '') + delimiter)
  // The ranges are nested, so the one that begins last must end first.
  for (const { end, delimiter } of styledRanges) delimiters.set(end, delimiter + (delimiters.get(end) ?? ''))
  return delimiters
}

function lineBreakToMarkdown(context: Context, isAfterUrl: boolean): string {
  if (context !== 'lines') return ' '
  // Without a space, the backslash of the line break would become part of the URL.
  return isAfterUrl ? ' \\\n' : '\\\n'
}

function addContent(inline: InlineText, content: unknown): void {
  if (typeof content === 'string') inline.text += content
  if (typeof content !== 'object' || content === null) return
  if (Array.isArray(content)) {
    for (const item of content) addContent(inline, item)
    return
  }
  const { text, styles = {}, href, content: innerContent }: InlineItem = content
  if (href) addLink(inline, href, innerContent)
  else if (text === undefined) addContent(inline, innerContent)
  else if (styles.code) addCode(inline, text)
  else addStyledText(inline, text, styles)
}

function addLink(inline: InlineText, href: string, content: unknown): void {
  addPlaceholder(inline, linkToMarkdown(href, content))
  // In the editor, a line break that was typed right after a URL is part of the link. In Markdown, add it after the
  // link.
  const spacesAtEnd = /\s*$/.exec(contentToText(content))?.[0] ?? ''
  inline.text += spacesAtEnd
}

function addStyledText(inline: InlineText, text: string, styles: Record<string, unknown>): void {
  const start = inline.text.length
  inline.text += text
  const end = inline.text.length
  for (const [style, delimiter] of Object.entries(STYLE_DELIMITERS)) {
    if (!styles[style]) continue
    const previousRange = inline.styledRanges.findLast((range) => range.delimiter === delimiter)
    const continuesPreviousRange = previousRange?.end === start
    if (continuesPreviousRange) previousRange.end = end
    else inline.styledRanges.push({ start, end, delimiter })
  }
}

function addPlaceholder(inline: InlineText, markdown: string): void {
  inline.placeholders.set(inline.text.length, markdown)
  inline.text += PLACEHOLDER
}

function linkToMarkdown(href: string, content: unknown): string {
  const isBareUrl = contentToText(content).trim() === href && href.replace(URL_PATTERN, '') === ''
  if (isBareUrl) return href
  const label = inlineToMarkdown(content, 'link').trim()
  const escapedHref = href.replace(/\s/g, encodeURIComponent).replace(/[\\()]/g, '\\$&')
  return `[${label}](${escapedHref})`
}

/** Adds each line as a separate piece of code, because Markdown would change a line break in code to a space. */
function addCode(inline: InlineText, code: string): void {
  for (const [index, line] of code.split('\n').entries()) {
    if (index > 0) inline.text += '\n'
    if (!line) continue
    // Use one backtick more than the longest run of backticks in the code. Otherwise that run would end the code.
    const backticksInCode = line.match(/`+/g) ?? []
    const fence = '`'.repeat(Math.max(0, ...backticksInCode.map(({ length }) => length)) + 1)
    const padding = /^`|`$|^ .* $/.test(line) ? ' ' : ''
    addPlaceholder(inline, fence + padding + line + padding + fence)
  }
}

/**
 * Shortens a range of bold, italic or struck-out text until it begins and ends where Markdown allows it. Otherwise
 * readers would see the "**". The range can't begin or end with a space. If it begins or ends with punctuation, the
 * character next to it outside the range must be a space or punctuation, too.
 */
function trimToValidStyleEdges(text: string, { start, end, delimiter }: StyledRange): StyledRange {
  const validStart = findValidStyleStart(text, start, end)
  const validEnd = findValidStyleEnd(text, validStart, end)
  return { start: validStart, end: validEnd, delimiter }
}

function findValidStyleStart(text: string, start: number, end: number): number {
  let validStart = start
  while (validStart < end) {
    const first = characterAt(text, validStart)
    if (isValidStyleEdge(first, characterBefore(text, validStart))) break
    validStart += first.length
  }
  return validStart
}

function findValidStyleEnd(text: string, start: number, end: number): number {
  let validEnd = end
  while (start < validEnd) {
    const last = characterBefore(text, validEnd)
    if (isValidStyleEdge(last, characterAt(text, validEnd))) break
    validEnd -= last.length
  }
  return validEnd
}

function isValidStyleEdge(inside: string, outside: string): boolean {
  if (/\s/.test(inside)) return false
  if (!PUNCTUATION.test(inside)) return true
  // An emoji consists of two code units. It doesn't count as punctuation, because some Markdown parsers don't see it as
  // such.
  const isEmoji = outside.length > 1
  const isPunctuationOutside = PUNCTUATION.test(outside) && !isEmoji
  return isPunctuationOutside || /\s/.test(outside)
}

const PUNCTUATION = /[\p{P}\p{S}\ufffc]/u
const characterAt = (text: string, offset: number) => String.fromCodePoint(text.codePointAt(offset) ?? 32)
const characterBefore = (text: string, offset: number) => [...text.slice(Math.max(0, offset - 2), offset)].at(-1) ?? ' '

/**
 * Markdown styles can be nested, but can't overlap. If two ranges overlap, this lets the second one end where the first
 * one ends.
 */
function nestRanges(ranges: StyledRange[]): StyledRange[] {
  const nested: StyledRange[] = []
  for (const range of ranges.toSorted((a, b) => a.start - b.start || b.end - a.end)) {
    const outerRanges = nested.filter(({ end }) => range.start < end)
    const endInsideOuterRanges = Math.min(range.end, ...outerRanges.map(({ end }) => end))
    if (range.start < endInsideOuterRanges) nested.push({ ...range, end: endInsideOuterRanges })
  }
  return nested
}

/** Matches a URL that Markdown recognises as a link without any syntax. Nothing in it may be escaped. */
const URL_PATTERN = /(?:(?<![a-z])https?:\/\/|(?<![^\s(*_[\]~])www\.)[a-z\d-]+(?:\.[a-z\d-]+)+[^\s\ufffc]*/gi

/**
 * Shortens a formatted range, such as bold text, if it begins or ends in the middle of a URL. Markdown can't format a
 * part of a URL.
 */
function excludePartialUrls(urls: Range[], { start, end, delimiter }: StyledRange): StyledRange {
  const findUrlAround = (offset: number) => urls.find((url) => url.start < offset && offset < url.end)
  const urlAtStart = findUrlAround(start)
  const urlAtEnd = findUrlAround(end)
  return { start: urlAtStart?.end ?? start, end: urlAtEnd?.start ?? end, delimiter }
}

/**
 * Matches characters that are Markdown syntax anywhere in a text. For example, "!" before a link would make it an
 * image.
 */
const SYNTAX_ANYWHERE = /\\(?=[!-/:-@[-`{-~\n\ufffc]|$)|!(?=\ufffc)|\](?=\()|<(?=[a-z/!?])|&(?=#?\w+;)/gi

/**
 * Matches a "[" before a URL. Without a backslash, this "[" would keep Markdown from recognising the URL, and
 * characters in the URL would be read as syntax.
 */
const BRACKET_BEFORE_URL = /\[(?=[^\]]*?(?:https?:\/\/|www\.))/gi

/** Characters that are only syntax in pairs: the first one is followed by text, and the second one comes after text. */
const PAIRED_SYNTAX = { '*': /\*/g, '~': /~/g, '`': /`/g, _: /(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu }

/**
 * Syntax that has a special meaning at the beginning of a line, such as "#" for a heading. Numbered lists are handled
 * below.
 */
const LINE_SYNTAX = [
  String.raw`(?:[-+*]|#{1,6})(?:\s|$)`, // the item of a bullet list, or a heading
  '>', // a quote
  String.raw`[-=]+[ \t]*$`, // a line that makes the text above it a heading
  String.raw`(?:_[ \t]*){3,}$`, // a horizontal line
  String.raw`(?=.*-)[|:-][-|: \t]*$`, // the line below the header of a table
  String.raw`\[[^\]\n]+\]:`, // a link definition
  String.raw`\[[ x]\][ \t]`, // a check box
].join('|')

/**
 * Matches the beginning of a line that Markdown would read as a list, heading, quote or table, for example. The match
 * ends where the backslash belongs. In a numbered list, this is after the number.
 */
const SYNTAX_AT_LINE_START = new RegExp(String.raw`^([ \t]*\d{1,9}(?=[.)](?:\s|$))|[ \t]*(?=${LINE_SYNTAX}))`, 'gim')

/** Returns the positions of all characters that need a backslash before them. */
function findEscapes(inline: InlineText, context: Context): Set<number> {
  const { text, styledRanges } = inline
  const textWithoutUrls = text.replace(URL_PATTERN, ({ length }) => 'x'.repeat(length))
  return new Set([
    ...findOffsets(textWithoutUrls, SYNTAX_ANYWHERE),
    ...findOffsets(text, BRACKET_BEFORE_URL),
    ...findSyntaxAtStyleEdges(textWithoutUrls, styledRanges),
    ...findPossiblePairOffsets(textWithoutUrls, inline),
    ...findSyntaxInContext(textWithoutUrls, styledRanges, context),
  ])
}

function findSyntaxInContext(text: string, styledRanges: StyledRange[], context: Context): number[] {
  switch (context) {
    case 'lines':
      return findSyntaxAtLineStarts(text, styledRanges)
    case 'heading':
      return findOffsets(text, /(?<!\S)#+\s*$/g) // "#" at the end would be removed
    case 'link':
      return findOffsets(text, /[[\]]/g)
    case 'cell':
      return []
  }
}

const findOffsets = (text: string, pattern: RegExp) => Array.from(text.matchAll(pattern), ({ index }) => index)

/** Next to the delimiter of a style, a character such as "*" would be read as part of the delimiter. */
function findSyntaxAtStyleEdges(text: string, styledRanges: StyledRange[]): number[] {
  const edges = styledRanges.flatMap(({ start, end }) => [start, end])
  const offsets = edges.flatMap((edge) => [edge - 1, edge])
  return offsets.filter((offset) => /[\\*~`_]/.test(text.charAt(offset)))
}

/** Returns the positions of the characters that Markdown could read as a pair, such as the two "*" in "2*3*4". */
function findPossiblePairOffsets(textWithoutUrls: string, inline: InlineText): number[] {
  return Object.entries(PAIRED_SYNTAX).flatMap(([character, pattern]) => {
    const offsets = findOffsets(textWithoutUrls, pattern)
    return mustEscapeAll(character, offsets.length, inline) ? offsets : findPairs(textWithoutUrls, offsets)
  })
}

/**
 * Returns whether every occurrence of a character has to be escaped, even if the text contains it only once. This is
 * necessary if the program writes the same character as syntax, because the two could form a pair.
 */
function mustEscapeAll(character: string, count: number, inline: InlineText): boolean {
  const { text, styledRanges, placeholders, urls } = inline
  const isInDelimiter = styledRanges.some(({ delimiter }) => delimiter.startsWith(character))
  const isAtEndOfUrl = urls.some(({ end }) => text.charAt(end - 1) === character)
  const isOneOfSeveralBackticks = character === '`' && placeholders.size + count > 1
  return isInDelimiter || isAtEndOfUrl || isOneOfSeveralBackticks
}

function findPairs(text: string, offsets: number[]): number[] {
  // A character such as "*" can only begin a pair if no space follows it. A line break may follow, because the Markdown
  // has a backslash between the character and the line break.
  const openingOffsets = offsets.filter((offset) => /[\S\n]/.test(text.charAt(offset + 1)))
  const closingOffsets = offsets.filter((offset) => /\S/.test(text.charAt(offset - 1)))
  const firstOpening = openingOffsets[0] ?? Number.POSITIVE_INFINITY
  const lastClosing = closingOffsets.at(-1) ?? 0
  const hasPair = firstOpening < lastClosing
  return hasPair ? [...openingOffsets, ...closingOffsets] : []
}

function findSyntaxAtLineStarts(text: string, styledRanges: StyledRange[]): number[] {
  const syntaxOffsets: number[] = []
  for (const { index: lineStart, 0: textBeforeSyntax } of text.matchAll(SYNTAX_AT_LINE_START)) {
    const syntaxOffset = lineStart + textBeforeSyntax.length
    // If styled text begins here, its delimiter (such as "**") is written before the syntax character. The character is
    // then not at the beginning of the line, so it needs no backslash.
    const beginsWithStyle = styledRanges.some(({ start }) => lineStart <= start && start <= syntaxOffset)
    if (!beginsWithStyle) syntaxOffsets.push(syntaxOffset)
  }
  return syntaxOffsets
}
