/**
 * Renders the values that travel beside a log message. Whatever it is handed, it answers a text of bounded length and
 * never throws: a log line must not be what breaks the program.
 */

import { styled } from './colors.ts'
import { loggerConfig } from './config.ts'
import { errorMessage, withoutQuotedInput } from './error-message.ts'

interface Position {
  depth?: number
  /** The containers that are being rendered around this value. */
  seen?: Set<object>
  inline?: boolean
}

type Place = Required<Position>

const MAX_ARRAY_PREVIEW = 3
const MAX_INLINE_LENGTH = 80
/** Lists don't count as depth, but lists of the same lists could still grow without end. */
const MAX_LIST_DEPTH = 8

export function formatLogData(data: unknown, { inline = false } = {}): string {
  return data === undefined ? '' : formatValue(data, { inline })
}

export function formatValue(value: unknown, position: Position = {}): string {
  const place = { depth: 0, seen: new Set<object>(), inline: false, ...position }
  return attempt(() => render(value, place))
}

/** A getter, a proxy or an odd `toString` may throw; then only that value is missing from the line. */
function attempt(rendered: () => string): string {
  try {
    return rendered()
  } catch {
    return '<Unreadable>'
  }
}

function render(value: unknown, place: Place): string {
  switch (typeof value) {
    case 'undefined':
      return styled('absent', 'undefined')
    case 'string':
      return styled('string', formatString(value))
    case 'number':
    case 'boolean':
      return styled('number', String(value))
    case 'bigint':
      return styled('number', `${value}n`)
    case 'symbol':
      return `Symbol(${value.description ?? ''})`
    case 'function':
      return `[Function: ${value.name || 'anonymous'}]`
    default:
      return value === null ? styled('absent', 'null') : renderObject(value as object, place)
  }
}

function renderObject(value: object, place: Place): string {
  if (value instanceof Error) return formatError(value, place.depth)
  if (place.seen.has(value)) return '[Circular]'

  place.seen.add(value)
  try {
    return Array.isArray(value) ? formatArray(value, place) : formatObject(value, place)
  } finally {
    place.seen.delete(value)
  }
}

function formatString(text: string): string {
  const { maxStringLength } = loggerConfig.getConfig()
  const shown = withoutQuotedInput(text)
  return JSON.stringify(shown.length > maxStringLength ? `${shown.slice(0, maxStringLength)}...` : shown)
}

function formatError(error: Error, depth: number): string {
  const line = `Error: ${errorMessage(error)}`
  const frame = error.stack?.split('\n').find((stackLine) => stackLine.trimStart().startsWith('at '))
  const showFrame = loggerConfig.getConsoleLogLevel() === 'debug' && depth < loggerConfig.getConfig().maxObjectDepth
  return showFrame && frame ? `${line}\n  ${frame.trim()}` : line
}

function formatArray(list: unknown[], place: Place): string {
  if (list.length === 0) return '[]'
  if (place.depth >= MAX_LIST_DEPTH) return '<List>'
  const shown = Array.from({ length: Math.min(list.length, MAX_ARRAY_PREVIEW) }, (_, index) => index)
  const items = (inline: boolean) => shown.map((index) => formatChild(() => list[index], place, inline))
  const rest = list.length > shown.length ? `... ${list.length - shown.length} more` : ''

  const line = `[${[...items(true), ...(rest ? [rest] : [])].join(', ')}]`
  if (place.inline || line.length <= MAX_INLINE_LENGTH) return line
  return ['[', items(false).map(indented).join(',\n'), ...(rest ? [`  ${rest}`] : []), ']'].join('\n')
}

function formatObject(object: object, place: Place): string {
  if (place.depth >= loggerConfig.getConfig().maxObjectDepth) return '<Object>'
  const special = formatSpecialObject(object, place)
  if (special) return special

  const keys = Object.keys(object)
  if (keys.length === 0) return '{}'
  const properties = (inline: boolean) =>
    keys.map((key) => {
      const value = formatChild(() => (object as Record<string, unknown>)[key], place, inline)
      return `${styled('key', key)}: ${value}`
    })

  const line = `{${properties(true).join(', ')}}`
  if (place.inline || line.length <= MAX_INLINE_LENGTH) return line
  return ['{', properties(false).map(indented).join(',\n'), '}'].join('\n')
}

function formatSpecialObject(object: object, place: Place): string | null {
  const inline = (value: unknown) => formatValue(value, { ...place, inline: true })
  if (object instanceof Date) return `Date(${Number.isNaN(object.getTime()) ? 'invalid' : object.toISOString()})`
  if (object instanceof RegExp) return String(object)
  if (object instanceof Map) {
    const entries = Array.from(object, ([key, value]) => `${inline(key)} => ${inline(value)}`)
    return `Map(${object.size}) {${entries.join(', ')}}`
  }
  if (object instanceof Set) return `Set(${object.size}) {${Array.from(object, inline).join(', ')}}`
  if (Buffer.isBuffer(object)) return `<Buffer ${object.length} bytes>`
  if (ArrayBuffer.isView(object)) return `<${object.constructor.name} ${object.byteLength} bytes>`
  return null
}

function formatChild(read: () => unknown, place: Place, inline: boolean): string {
  return attempt(() => render(read(), { ...place, depth: place.depth + 1, inline }))
}

function indented(text: string): string {
  return text.replace(/^/gm, '  ')
}
