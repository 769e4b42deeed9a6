import { format } from 'node:util'
import type { PageFault } from './shell.ts'

/** An error that nobody caught, a rejected promise among them. */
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
  /** Of an error: its message and stack. */
  description?: string
  /** The page keeps the value for whoever has this. */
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

export function describeException({ exceptionDetails }: ExceptionThrown, origin: string): PageFault {
  const { text, exception, stackTrace } = exceptionDetails
  const [frame = exceptionDetails] = stackTrace?.callFrames ?? []
  const whole = [text, exception && textOf(exception)].filter(Boolean).join(' ')
  return { kind: kindOf(exception), place: placeOf(exception, frame, origin), text: whole }
}

export function describeConsoleError(values: RemoteValue[], stack: Stack | undefined, origin: string): PageFault {
  const error = values.find(({ subtype }) => subtype === 'error')
  const [first, ...rest] = values.map(textOf)
  // All are put in as they come: an error that was quoted would lose its lines.
  const text = format(first?.replace(/%[oOdif]/g, '%s'), ...rest)
  return { kind: error ? kindOf(error) : 'console.error', place: placeOf(error, stack?.callFrames[0], origin), text }
}

const textOf = ({ value, description, type }: RemoteValue) => String(value ?? description ?? type)

/** The name of its class. What was thrown may as well be a text. */
const kindOf = (error: RemoteValue | undefined) => error?.className ?? error?.type ?? 'unknown'

/**
 * Where in the page's scripts: an error remembers where it was made, which says more than where it was reported. The stack
 * stands in one text with the message, of which nothing may be taken for a place.
 */
function placeOf(error: RemoteValue | undefined, frame: Frame | undefined, origin: string): string {
  const lines = error?.description?.matchAll(/^ +at .*?(https:\/\/\S+?)(:\d+:\d+)\)?$/gm) ?? []
  for (const [, url = '', position] of lines) {
    if (url.startsWith(`${origin}/`)) return pathOf(url) + position
  }
  return frame?.url ? `${pathOf(frame.url)}:${frame.lineNumber + 1}:${frame.columnNumber + 1}` : 'unknown'
}

const pathOf = (url: string) => (URL.canParse(url) ? new URL(url).pathname.slice(1) : 'script')
