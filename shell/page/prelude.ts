/**
 * The shell's side of a page. It runs before any script of the page, in every frame; `shellPage` is defined around it.
 * Only in the top frame of the private origin does it open the line to the main process.
 */

import type { PageIpc } from '../wire.ts'
import { guardNavigation, guardShortcuts } from './guards.ts'
import { openLine } from './ipc.ts'
import { drawQuestions } from './overlay.ts'
import { markMisspelledWords, watchClickedWord } from './spelling.ts'

declare const shellPage: {
  /** Name of the global function that the browser gives us to write to the main process. */
  binding: string
  origin: string
  dev: boolean
  checksWords: boolean
  /** For the application's own script, which runs next. */
  ipc?: PageIpc
  expose?: (name: string, value: unknown) => void
}

const globals = globalThis as unknown as Record<string, unknown>
const write = globals[shellPage.binding] as (text: string) => void
delete globals[shellPage.binding]

if (window.top === window && location.href.startsWith(`${shellPage.origin}/`)) {
  const { origin, dev } = shellPage
  const line = openLine(write)
  // Hands the receiver to the main process: no script of the page ever sees either end of the line.
  console.debug(line.receive)

  guardNavigation(origin, line.tellShell)
  guardShortcuts(dev, line.tellShell)
  drawQuestions(line)
  watchClickedWord(line, dev)
  if (shellPage.checksWords) markMisspelledWords(line)

  // The main process looks up the rest of the window's state by itself.
  const tellState = (event: Event) => {
    if (event.target === window || event.target === document) line.tellShell('state', document.hasFocus())
  }
  for (const type of ['load', 'focus', 'blur', 'resize', 'visibilitychange']) addEventListener(type, tellState, true)

  shellPage.ipc = line.ipc
  shellPage.expose = (name, value) =>
    Object.defineProperty(globalThis, name, { value: deepFreeze(value), enumerable: true })
}

function deepFreeze(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  for (const item of Object.values(value)) deepFreeze(item)
  return Object.freeze(value)
}
