/**
 * Converts the data of a log message to text. The text has a limited length. These functions never throw, whatever the
 * data contains, because a log message must not break the program.
 */

import { colorize } from './colors.ts'
import { loggerConfig } from './config.ts'
import { errorMessage, redactJsonErrors } from './error-message.ts'

interface FormatOptions {
  /** How deeply this value is nested in objects and lists. */
  depth?: number
  /** The objects and lists that contain this value. They are needed to detect circular references. */
  parents?: Set<object>
  /** Whether the text must be on one line. */
  inline?: boolean
}

type Context = Required<FormatOptions>

const MAX_ARRAY_PREVIEW = 3
const MAX_INLINE_LENGTH = 80
/** Lists inside lists are printed only down to this depth. Without this limit, they could produce endless text. */
const MAX_LIST_DEPTH = 8

export function formatLogData(data: unknown, { inline = false } = {}): string {
  return data === undefined ? '' : formatValue(data, { inline })
}

export function formatValue(value: unknown, options: FormatOptions = {}): string {
  const context = { depth: 0, parents: new Set<object>(), inline: false, ...options }
  return formatSafely(() => formatByType(value, context))
}

/** Returns a placeholder if formatting throws. Getters, proxies and unusual `toString` methods can do that. */
function formatSafely(format: () => string): string {
  try {
    return format()
  } catch {
    return '<Unreadable>'
  }
}

function formatByType(value: unknown, context: Context): string {
  switch (typeof value) {
    case 'undefined':
      return colorize('absent', 'undefined')
    case 'string':
      return colorize('string', formatString(value))
    case 'number':
    case 'boolean':
      return colorize('number', String(value))
    case 'bigint':
      return colorize('number', `${value}n`)
    case 'symbol':
      return `Symbol(${value.description ?? ''})`
    case 'function':
      return `[Function: ${value.name || 'anonymous'}]`
    default:
      return value === null ? colorize('absent', 'null') : formatNonPrimitive(value as object, context)
  }
}

function formatNonPrimitive(value: object, context: Context): string {
  if (value instanceof Error) return formatError(value, context.depth)
  if (context.parents.has(value)) return '[Circular]'

  context.parents.add(value)
  try {
    return Array.isArray(value) ? formatArray(value, context) : formatObject(value, context)
  } finally {
    context.parents.delete(value)
  }
}

function formatString(text: string): string {
  const { maxStringLength } = loggerConfig.getConfig()
  const safeText = redactJsonErrors(text)
  return JSON.stringify(safeText.length > maxStringLength ? `${safeText.slice(0, maxStringLength)}...` : safeText)
}

function formatError(error: Error, depth: number): string {
  const message = `Error: ${errorMessage(error)}`
  const showsPlace = loggerConfig.getConsoleLogLevel() === 'debug' && depth < loggerConfig.getConfig().maxObjectDepth
  if (!showsPlace) return message
  const place = error.stack?.split('\n').find((line) => line.trimStart().startsWith('at '))
  return place ? `${message}\n  ${place.trim()}` : message
}

function formatArray(list: unknown[], context: Context): string {
  if (list.length === 0) return '[]'
  if (context.depth >= MAX_LIST_DEPTH) return '<List>'
  const shownCount = Math.min(list.length, MAX_ARRAY_PREVIEW)
  const formatItems = (inline: boolean) =>
    Array.from({ length: shownCount }, (_, index) => formatChild(() => list[index], context, inline))
  const hiddenCount = list.length - shownCount
  const rest = hiddenCount > 0 ? [`... ${hiddenCount} more`] : []

  const line = `[${[...formatItems(true), ...rest].join(', ')}]`
  if (context.inline || line.length <= MAX_INLINE_LENGTH) return line
  return ['[', formatItems(false).map(indent).join(',\n'), ...rest.map(indent), ']'].join('\n')
}

function formatObject(object: object, context: Context): string {
  if (context.depth >= loggerConfig.getConfig().maxObjectDepth) return '<Object>'
  const special = formatSpecialObject(object, context)
  if (special) return special

  const keys = Object.keys(object)
  if (keys.length === 0) return '{}'
  const formatProperties = (inline: boolean) =>
    keys.map((key) => {
      const value = formatChild(() => (object as Record<string, unknown>)[key], context, inline)
      return `${colorize('key', key)}: ${value}`
    })

  const line = `{${formatProperties(true).join(', ')}}`
  if (context.inline || line.length <= MAX_INLINE_LENGTH) return line
  return ['{', formatProperties(false).map(indent).join(',\n'), '}'].join('\n')
}

function formatSpecialObject(object: object, context: Context): string | null {
  const formatInline = (value: unknown) => formatValue(value, { ...context, inline: true })
  if (object instanceof Date) return `Date(${Number.isNaN(object.getTime()) ? 'invalid' : object.toISOString()})`
  if (object instanceof RegExp) return String(object)
  if (object instanceof Map) {
    const entries = Array.from(object, ([key, value]) => `${formatInline(key)} => ${formatInline(value)}`)
    return `Map(${object.size}) {${entries.join(', ')}}`
  }
  if (object instanceof Set) return `Set(${object.size}) {${Array.from(object, formatInline).join(', ')}}`
  if (Buffer.isBuffer(object)) return `<Buffer ${object.length} bytes>`
  if (ArrayBuffer.isView(object)) return `<${object.constructor.name} ${object.byteLength} bytes>`
  return null
}

function formatChild(readValue: () => unknown, context: Context, inline: boolean): string {
  return formatSafely(() => formatByType(readValue(), { ...context, depth: context.depth + 1, inline }))
}

function indent(text: string): string {
  return text.replace(/^/gm, '  ')
}
