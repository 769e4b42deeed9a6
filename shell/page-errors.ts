import { format } from 'node:util'
import type { PageError } from './shell.ts'

/** The browser's event for an uncaught error or an unhandled promise rejection. */
export interface ExceptionThrown {
  exceptionDetails: {
    text: string
    executionContextId?: number
    exception?: RemoteValue
    stackTrace?: Stack
  } & Frame
}

export interface RemoteValue {
  type: string
  subtype?: string
  className?: string
  value?: unknown
  /** For an error: its message and stack trace. */
  description?: string
  /** Handle of the value. The page keeps the value in memory until this handle is released. */
  objectId?: string
}

export interface Stack {
  callFrames: Frame[]
}

interface Frame {
  url?: string
  lineNumber: number
  columnNumber: number
}

export function describeException({ exceptionDetails }: ExceptionThrown, origin: string): PageError {
  const { text, exception, stackTrace } = exceptionDetails
  const frame = stackTrace?.callFrames[0] ?? exceptionDetails
  const errorText = exception ? valueToText(exception) : ''
  return {
    kind: getErrorKind(exception),
    place: findErrorPlace(exception, frame, origin),
    text: [text, errorText].filter(Boolean).join(' '),
  }
}

export function describeConsoleError(values: RemoteValue[], stack: Stack | undefined, origin: string): PageError {
  const error = values.find(({ subtype }) => subtype === 'error')
  const [first, ...rest] = values.map(valueToText)
  // The first value can be a format string. Insert the other values into it as plain text, because `%o` would put the
  // text of an error in quotes and escape its line breaks.
  const text = format(first?.replace(/%[oOdif]/g, '%s'), ...rest)
  return {
    kind: error ? getErrorKind(error) : 'console.error',
    place: findErrorPlace(error, stack?.callFrames[0], origin),
    text,
  }
}

const valueToText = ({ value, description, type }: RemoteValue) => String(value ?? description ?? type)

/** Returns the class name of an error, or the type of another value, since a page can also throw a string. */
const getErrorKind = (error: RemoteValue | undefined) => error?.className ?? error?.type ?? 'unknown'

/**
 * Returns the script, line and column where an error was created, or else where it was reported. The browser sends the
 * error's message and stack trace as one text. A message can look like a stack trace too, so only lines with a URL of
 * the private origin count.
 */
function findErrorPlace(error: RemoteValue | undefined, frame: Frame | undefined, origin: string): string {
  const stackLine = /^ +at .*?(https:\/\/\S+?)(:\d+:\d+)\)?$/gm // matches the URL and the position in the script
  for (const [, url = '', position] of error?.description?.matchAll(stackLine) ?? []) {
    if (url.startsWith(`${origin}/`)) return getScriptPath(url) + position
  }
  if (!frame?.url) return 'unknown'
  return `${getScriptPath(frame.url)}:${frame.lineNumber + 1}:${frame.columnNumber + 1}`
}

const getScriptPath = (url: string) => (URL.canParse(url) ? new URL(url).pathname.slice(1) : 'script')
