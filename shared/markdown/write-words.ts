/**
 * Converts the text of a block, with its links, code and styles, to Markdown. When the Markdown is parsed again, the
 * text is the same as the user typed it. Characters are only escaped where they would be read as Markdown syntax.
 *
 * Some things can't be expressed in Markdown, and are changed:
 *
 * - Line breaks in headings and table cells become spaces.
 * - More than three spaces at the beginning of a text become three.
 * - Bold text gets shorter if Markdown wouldn't recognise where it begins or ends.
 */

import { contentToText } from '../entry-document.ts'

/** Where the text is written. Only "lines" can contain line breaks. */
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
  /** The Markdown for each placeholder, by its position in the text. */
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

export function writeWords(content: unknown, context: Context = 'lines'): string {
  const inline: InlineText = { text: '', placeholders: new Map(), styledRanges: [], urls: [] }
  addContent(inline, content)
  const { text, placeholders } = inline
  for (const { index, 0: url } of text.matchAll(URL_PATTERN)) {
    inline.urls.push({ start: index, end: index + url.length })
  }
  const styledRanges = nestRanges(
    inline.styledRanges.map((range) => trimToValidEdges(text, keepOutOfUrls(inline.urls, range))),
  )
  const escapes = findEscapes({ ...inline, styledRanges }, context)
  const delimiters = new Map<number, string>()
  for (const { start, delimiter } of styledRanges) delimiters.set(start, (delimiters.get(start) ?? '') + delimiter)
  // The ranges are nested, so the one that begins last must end first.
  for (const { end, delimiter } of styledRanges) delimiters.set(end, delimiter + (delimiters.get(end) ?? ''))

  const urlEnds = new Set(inline.urls.map(({ end }) => end))
  const isAfterUrl = (offset: number) =>
    urlEnds.has(offset) || /^(?:http|www)/i.test(placeholders.get(offset - 1) ?? '')
  const lineBreaks = Array.from(text.matchAll(/\n/g), ({ index }) => index)
  let markdown = ''
  let next = 0
  for (const offset of [...new Set([...delimiters.keys(), ...escapes, ...placeholders.keys(), ...lineBreaks])].sort(
    (a, b) => a - b,
  )) {
    markdown += text.slice(next, offset) + (delimiters.get(offset) ?? '') + (escapes.has(offset) ? '\\' : '')
    const character = text.charAt(offset)
    if (character !== '\n') markdown += placeholders.get(offset) ?? character
    else if (context !== 'lines') markdown += ' '
    // Without a space, the backslash of a line break would become part of the URL before it.
    else markdown += isAfterUrl(offset) ? ' \\\n' : '\\\n'
    next = offset + 1
  }
  markdown += text.slice(next)
  if (context === 'cell') return markdown.trim().replaceAll('|', '\\|')
  // Remove line breaks at both ends, because their backslashes would be visible. Keep at most three spaces at the
  // beginning, because Markdown reads a line with four as code.
  return markdown.replace(/^(?:[ \t]*\\\n)+|(?:\\\n[ \t]*)+$/g, '').replace(/^(?: {4}| {0,3}\t)[ \t]*/, '   ')
}

function addContent(inline: InlineText, content: unknown): void {
  if (typeof content === 'string') inline.text += content
  if (typeof content !== 'object' || content === null) return
  if (Array.isArray(content)) {
    for (const item of content) addContent(inline, item)
    return
  }
  const { text, styles = {}, href, content: innerContent }: InlineItem = content
  if (href) {
    // A line break that was typed right after a URL belongs to the link in the editor. Add it after the link instead.
    addPlaceholder(inline, writeLink(href, innerContent))
    inline.text += /\s*$/.exec(contentToText(innerContent))?.[0] ?? ''
  } else if (text === undefined) addContent(inline, innerContent)
  else if (styles.code) addCode(inline, text)
  else {
    const start = inline.text.length
    inline.text += text
    for (const [style, delimiter] of Object.entries(STYLE_DELIMITERS)) {
      if (!styles[style]) continue
      const previous = inline.styledRanges.findLast((range) => range.delimiter === delimiter)
      if (previous?.end === start) previous.end = inline.text.length
      else inline.styledRanges.push({ start, end: inline.text.length, delimiter })
    }
  }
}

function addPlaceholder(inline: InlineText, markdown: string): void {
  inline.placeholders.set(inline.text.length, markdown)
  inline.text += PLACEHOLDER
}

function writeLink(href: string, content: unknown): string {
  if (contentToText(content).trim() === href && href.replace(URL_PATTERN, '') === '') return href
  return `[${writeWords(content, 'link').trim()}](${href.replace(/\s/g, encodeURIComponent).replace(/[\\()]/g, '\\$&')})`
}

/** Adds each line as a separate piece of code, because Markdown would change a line break in code to a space. */
function addCode(inline: InlineText, code: string): void {
  for (const [index, line] of code.split('\n').entries()) {
    if (index > 0) inline.text += '\n'
    if (!line) continue
    const longestBackticks = Math.max(0, ...Array.from(line.matchAll(/`+/g), ([{ length }]) => length))
    const fence = '`'.repeat(longestBackticks + 1)
    const padding = /^`|`$|^ .* $/.test(line) ? ' ' : ''
    addPlaceholder(inline, fence + padding + line + padding + fence)
  }
}

/**
 * Shortens a styled range until Markdown recognises its edges. Otherwise readers would see its "**". The range can't
 * begin or end with a space. It can only begin or end with punctuation if there is a space or punctuation outside as
 * well.
 */
function trimToValidEdges(text: string, { start, end, delimiter }: StyledRange): StyledRange {
  // An emoji outside (two code units) doesn't count as punctuation, because not all Markdown parsers see it as such.
  const isValidEdge = (inside: string, outside: string) =>
    !/\s/.test(inside) &&
    (!PUNCTUATION.test(inside) || /\s/.test(outside) || (PUNCTUATION.test(outside) && outside.length === 1))
  while (start < end && !isValidEdge(characterAt(text, start), characterBefore(text, start)))
    start += characterAt(text, start).length
  while (start < end && !isValidEdge(characterBefore(text, end), characterAt(text, end)))
    end -= characterBefore(text, end).length
  return { start, end, delimiter }
}

const PUNCTUATION = /[\p{P}\p{S}\ufffc]/u
const characterAt = (text: string, offset: number) => String.fromCodePoint(text.codePointAt(offset) ?? 32)
const characterBefore = (text: string, offset: number) =>
  /.?$/su.exec(text.slice(Math.max(0, offset - 2), offset))?.[0] || ' '

/**
 * Changes ranges that overlap, because Markdown only allows nested ones: the second range ends where the first one
 * ends.
 */
function nestRanges(ranges: StyledRange[]): StyledRange[] {
  const nested: StyledRange[] = []
  for (const range of ranges.toSorted((a, b) => a.start - b.start || b.end - a.end)) {
    const outerEnds = nested.filter(({ end }) => range.start < end).map(({ end }) => end)
    const end = Math.min(range.end, ...outerEnds)
    if (range.start < end) nested.push({ ...range, end })
  }
  return nested
}

/** Matches a URL that Markdown recognises as a link without any syntax. Nothing in it may be escaped. */
const URL_PATTERN = /(?:(?<![a-z])https?:\/\/|(?<![^\s(*_[\]~])www\.)[a-z\d-]+(?:\.[a-z\d-]+)+[^\s\ufffc]*/gi

/** Shortens a styled range that begins or ends in the middle of a URL, because a URL can't be partly bold. */
function keepOutOfUrls(urls: Range[], { start, end, delimiter }: StyledRange): StyledRange {
  const findUrlAround = (offset: number) => urls.find((url) => url.start < offset && offset < url.end)
  return { start: findUrlAround(start)?.end ?? start, end: findUrlAround(end)?.start ?? end, delimiter }
}

/**
 * Matches characters that are Markdown syntax anywhere in a text. For example, "!" before a link would make it an
 * image.
 */
const SYNTAX_ANYWHERE = /\\(?=[!-/:-@[-`{-~\n\ufffc]|$)|!(?=\ufffc)|\](?=\()|<(?=[a-z/!?])|&(?=#?\w+;)/gi

/**
 * Matches "[" before a URL. If it weren't escaped, Markdown wouldn't recognise the URL, and would read syntax in it.
 */
const BRACKET_BEFORE_URL = /\[(?=[^\]]*?(?:https?:\/\/|www\.))/gi

/** Characters that are only syntax in pairs: the first one is followed by text, and the second one comes after text. */
const PAIRED_SYNTAX = { '*': /\*/g, '~': /~/g, '`': /`/g, _: /(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu }

/**
 * Matches the beginning of a line that Markdown would read as a list, check box, heading, quote, horizontal line, table
 * or link definition. The match ends where the backslash belongs. In a numbered list, this is after the number.
 */
const SYNTAX_AT_LINE_START =
  /^([ \t]*\d{1,9}(?=[.)](?:\s|$))|[ \t]*(?=(?:[-+*]|#{1,6})(?:\s|$)|>|[-=]+[ \t]*$|(?:_[ \t]*){3,}$|(?=.*-)[|:-][-|: \t]*$|\[[^\]\n]+\]:|\[[ x]\][ \t]))/gim

/** Returns the positions of all characters that need a backslash before them. */
function findEscapes({ text: fullText, styledRanges, placeholders, urls }: InlineText, context: Context): Set<number> {
  const text = fullText.replace(URL_PATTERN, ({ length }) => 'x'.repeat(length))
  const escapes = Array.from(text.matchAll(SYNTAX_ANYWHERE), ({ index }) => index)
  // Next to a style's delimiter, a character such as "*" would be read as part of it.
  for (const edge of styledRanges.flatMap(({ start, end }) => [start, end])) {
    for (const offset of [edge - 1, edge]) if (/[\\*~`_]/.test(text.charAt(offset))) escapes.push(offset)
  }
  escapes.push(...Array.from(fullText.matchAll(BRACKET_BEFORE_URL), ({ index }) => index))
  for (const [character, pattern] of Object.entries(PAIRED_SYNTAX)) {
    const offsets = Array.from(text.matchAll(pattern), ({ index }) => index)
    // A line break counts as text here, because it is written with a backslash.
    const opening = offsets.filter((offset) => /[\S\n]/.test(text.charAt(offset + 1)))
    const closing = offsets.filter((offset) => /\S/.test(text.charAt(offset - 1)))
    const isUsedAsSyntax =
      styledRanges.some((range) => range.delimiter.startsWith(character)) ||
      urls.some(({ end }) => fullText.charAt(end - 1) === character) ||
      (character === '`' && placeholders.size + offsets.length > 1)
    if (isUsedAsSyntax) escapes.push(...offsets)
    else if ((opening[0] ?? Number.POSITIVE_INFINITY) < (closing.at(-1) ?? 0)) escapes.push(...opening, ...closing)
  }
  if (context === 'link') escapes.push(...Array.from(text.matchAll(/[[\]]/g), ({ index }) => index))
  if (context === 'heading') escapes.push(...Array.from(text.matchAll(/(?<!\S)#+\s*$/g), ({ index }) => index))
  if (context === 'lines') {
    for (const { index, 0: beginning } of text.matchAll(SYNTAX_AT_LINE_START)) {
      const end = index + beginning.length
      // A style's delimiter comes before the character, so the line doesn't begin with syntax.
      if (!styledRanges.some(({ start }) => index <= start && start <= end)) escapes.push(end)
    }
  }
  return new Set(escapes)
}
