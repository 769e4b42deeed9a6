/**
 * Words are read again as they were typed: what only looks like a sign of Markdown gets a backslash, and nothing else does.
 * Markdown has no room for line breaks in headings and in cells of tables, which become blanks, for more than three blanks at
 * the beginning of a text, and for bold words whose edge it could not see.
 */

import { contentToText } from '../entry-document.ts'

type Place = 'lines' | 'heading' | 'cell' | 'link'

/** Stands in the text for a whole link or piece of code, whose signs are nobody else's business. */
const WHOLE = '\ufffc'

const STYLES = { bold: '**', strike: '~~', italic: '*' }

interface Range {
  start: number
  end: number
}

interface StyledRange extends Range {
  sign: string
}

interface Words {
  text: string
  /** What is written for each `WHOLE`, by its place. */
  wholes: Map<number, string>
  ranges: StyledRange[]
  addresses: Range[]
}

interface InlineItem {
  type?: string
  text?: string
  styles?: Record<string, unknown>
  href?: string
  content?: unknown
}

export function writeWords(content: unknown, place: Place = 'lines'): string {
  const words: Words = { text: '', wholes: new Map(), ranges: [], addresses: [] }
  addWords(words, content)
  const { text, wholes } = words
  for (const { index, 0: address } of text.matchAll(ADDRESS)) {
    words.addresses.push({ start: index, end: index + address.length })
  }
  const ranges = nest(words.ranges.map((range) => trim(text, keepOutOf(words.addresses, range))))
  const signs = findSigns({ ...words, ranges }, place)
  const edges = new Map<number, string>()
  for (const { start, sign } of ranges) edges.set(start, (edges.get(start) ?? '') + sign)
  // Ranges lie within each other, so the last to begin is the first to end.
  for (const { end, sign } of ranges) edges.set(end, sign + (edges.get(end) ?? ''))

  const ends = new Set(words.addresses.map(({ end }) => end))
  const isBehindAddress = (offset: number) => ends.has(offset) || /^(?:http|www)/i.test(wholes.get(offset - 1) ?? '')
  const breaks = Array.from(text.matchAll(/\n/g), ({ index }) => index)
  let written = ''
  let next = 0
  for (const offset of [...new Set([...edges.keys(), ...signs, ...wholes.keys(), ...breaks])].sort((a, b) => a - b)) {
    written += text.slice(next, offset) + (edges.get(offset) ?? '') + (signs.has(offset) ? '\\' : '')
    const letter = text.charAt(offset)
    if (letter !== '\n') written += wholes.get(offset) ?? letter
    else if (place !== 'lines') written += ' '
    // An address would take the backslash for its own.
    else written += isBehindAddress(offset) ? ' \\\n' : '\\\n'
    next = offset + 1
  }
  written += text.slice(next)
  if (place === 'cell') return written.trim().replaceAll('|', '\\|')
  // Line breaks at the edges would be seen as backslashes, and more blanks at the beginning make it code.
  return written.replace(/^(?:[ \t]*\\\n)+|(?:\\\n[ \t]*)+$/g, '').replace(/^(?: {4}| {0,3}\t)[ \t]*/, '   ')
}

function addWords(words: Words, content: unknown): void {
  if (typeof content === 'string') words.text += content
  if (typeof content !== 'object' || content === null) return
  if (Array.isArray(content)) {
    for (const item of content) addWords(words, item)
    return
  }
  const { text, styles = {}, href, content: inner }: InlineItem = content
  if (href) {
    // Whoever breaks a line right behind an address makes the break a part of the link.
    addWhole(words, writeLink(href, inner))
    words.text += /\s*$/.exec(contentToText(inner))?.[0] ?? ''
  } else if (text === undefined) addWords(words, inner)
  else if (styles.code) addCode(words, text)
  else {
    const start = words.text.length
    words.text += text
    for (const [style, sign] of Object.entries(STYLES)) {
      if (!styles[style]) continue
      const before = words.ranges.findLast((range) => range.sign === sign)
      if (before?.end === start) before.end = words.text.length
      else words.ranges.push({ start, end: words.text.length, sign })
    }
  }
}

function addWhole(words: Words, written: string): void {
  words.wholes.set(words.text.length, written)
  words.text += WHOLE
}

function writeLink(href: string, content: unknown): string {
  if (contentToText(content).trim() === href && href.replace(ADDRESS, '') === '') return href
  return `[${writeWords(content, 'link').trim()}](${href.replace(/\s/g, encodeURIComponent).replace(/[\\()]/g, '\\$&')})`
}

/** No code goes on behind a line break. */
function addCode(words: Words, text: string): void {
  for (const [index, line] of text.split('\n').entries()) {
    if (index > 0) words.text += '\n'
    if (!line) continue
    const longest = Math.max(0, ...Array.from(line.matchAll(/`+/g), ([{ length }]) => length))
    const fence = '`'.repeat(longest + 1)
    const padding = /^`|`$|^ .* $/.test(line) ? ' ' : ''
    addWhole(words, fence + padding + line + padding + fence)
  }
}

/**
 * Bold words begin and end with a letter, or beside a blank or another sign. Otherwise Markdown would see no edge, and show the
 * stars.
 */
function trim(text: string, { start, end, sign }: StyledRange): StyledRange {
  // Not every reader knows an emoji for a sign.
  const isEdge = (inner: string, outer: string) =>
    !/\s/.test(inner) && (!SIGN.test(inner) || /\s/.test(outer) || (SIGN.test(outer) && outer.length === 1))
  while (start < end && !isEdge(letterAt(text, start), letterBefore(text, start))) start += letterAt(text, start).length
  while (start < end && !isEdge(letterBefore(text, end), letterAt(text, end))) end -= letterBefore(text, end).length
  return { start, end, sign }
}

const SIGN = /[\p{P}\p{S}\ufffc]/u
const letterAt = (text: string, offset: number) => String.fromCodePoint(text.codePointAt(offset) ?? 32)
const letterBefore = (text: string, offset: number) =>
  /.?$/su.exec(text.slice(Math.max(0, offset - 2), offset))?.[0] || ' '

/** Where two overlap, the second ends with the first. */
function nest(ranges: StyledRange[]): StyledRange[] {
  const nested: StyledRange[] = []
  for (const range of ranges.toSorted((one, other) => one.start - other.start || other.end - one.end)) {
    const around = nested.filter(({ end }) => range.start < end).map(({ end }) => end)
    const end = Math.min(range.end, ...around)
    if (range.start < end) nested.push({ ...range, end })
  }
  return nested
}

/** Read as a link up to the next blank. The signs in it are its own. */
const ADDRESS = /(?:(?<![a-z])https?:\/\/|(?<![^\s(*_[\]~])www\.)[a-z\d-]+(?:\.[a-z\d-]+)+[^\s\ufffc]*/gi

/** No style can begin or end in the middle of an address. */
function keepOutOf(addresses: Range[], { start, end, sign }: StyledRange): StyledRange {
  const around = (offset: number) => addresses.find((address) => address.start < offset && offset < address.end)
  return { start: around(start)?.end ?? start, end: around(end)?.start ?? end, sign }
}

/** A sign of Markdown wherever it stands. Before a link, "!" would make a picture of it. */
const ALWAYS = /\\(?=[!-/:-@[-`{-~\n\ufffc]|$)|!(?=\ufffc)|\](?=\()|<(?=[a-z/!?])|&(?=#?\w+;)/gi

/** Within an open bracket an address is no link, and its signs are no longer its own. */
const BRACKET_AROUND_ADDRESS = /\[(?=[^\]]*?(?:https?:\/\/|www\.))/gi

/** Signs in pairs, of which the first stands before a word and the second behind one. */
const PAIRED = { '*': /\*/g, '~': /~/g, '`': /`/g, _: /(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu }

/** Begins a list, a box to tick, a heading, a quote, a line, a table or an address for later. A number's sign is behind it. */
const BEGINNING =
  /^([ \t]*\d{1,9}(?=[.)](?:\s|$))|[ \t]*(?=(?:[-+*]|#{1,6})(?:\s|$)|>|[-=]+[ \t]*$|(?:_[ \t]*){3,}$|(?=.*-)[|:-][-|: \t]*$|\[[^\]\n]+\]:|\[[ x]\][ \t]))/gim

/** Where a backslash has to stand. */
function findSigns({ text: typed, ranges, wholes, addresses }: Words, place: Place): Set<number> {
  const text = typed.replace(ADDRESS, ({ length }) => 'x'.repeat(length))
  const found = Array.from(text.matchAll(ALWAYS), ({ index }) => index)
  // Beside the sign of a style, any other would belong to it.
  for (const edge of ranges.flatMap(({ start, end }) => [start, end])) {
    for (const offset of [edge - 1, edge]) if (/[\\*~`_]/.test(text.charAt(offset))) found.push(offset)
  }
  found.push(...Array.from(typed.matchAll(BRACKET_AROUND_ADDRESS), ({ index }) => index))
  for (const [sign, pattern] of Object.entries(PAIRED)) {
    const places = Array.from(text.matchAll(pattern), ({ index }) => index)
    // A line break begins with a backslash.
    const opening = places.filter((offset) => /[\S\n]/.test(text.charAt(offset + 1)))
    const closing = places.filter((offset) => /\S/.test(text.charAt(offset - 1)))
    const isUsed =
      ranges.some((range) => range.sign.startsWith(sign)) ||
      addresses.some(({ end }) => typed.charAt(end - 1) === sign) ||
      (sign === '`' && wholes.size + places.length > 1)
    if (isUsed) found.push(...places)
    else if ((opening[0] ?? Number.POSITIVE_INFINITY) < (closing.at(-1) ?? 0)) found.push(...opening, ...closing)
  }
  if (place === 'link') found.push(...Array.from(text.matchAll(/[[\]]/g), ({ index }) => index))
  if (place === 'heading') found.push(...Array.from(text.matchAll(/(?<!\S)#+\s*$/g), ({ index }) => index))
  if (place === 'lines') {
    for (const { index, 0: beginning } of text.matchAll(BEGINNING)) {
      const end = index + beginning.length
      // The sign of a style comes first.
      if (!ranges.some(({ start }) => index <= start && start <= end)) found.push(end)
    }
  }
  return new Set(found)
}
