/**
 * The shell's own script in a page. It runs in every frame, before the page's scripts, but only connects to the main
 * process in the top frame of the private origin. `BrowserShell` puts it into a function that defines `shellPage`.
 */

import type { PageIpc } from '../messages.ts'
import { guardNavigation, replaceBrowserShortcuts } from './guards.ts'
import { connectToMain } from './main-connection.ts'
import { handleDialogRequests } from './overlay.ts'
import { handleRightClickedWords, underlineMisspelledWords } from './spelling.ts'

declare const shellPage: {
  /** Name of the global function that sends text to the main process. */
  binding: string
  origin: string
  dev: boolean
  checksWords: boolean
  /** This script sets `ipc` and `expose` for the application's own script, which runs next. */
  ipc?: PageIpc
  expose?: (name: string, value: unknown) => void
}

const globals = globalThis as unknown as Record<string, unknown>
const write = globals[shellPage.binding] as (text: string) => void
delete globals[shellPage.binding]

if (window.top === window && location.href.startsWith(`${shellPage.origin}/`)) {
  const { origin, dev } = shellPage
  const connection = connectToMain(write)
  // Give the main process the function that receives its messages. The main process can see the arguments of
  // `console.debug`. If the function were global, the page's scripts could call it, too.
  console.debug(connection.receive)

  guardNavigation(origin, connection.sendToShell)
  replaceBrowserShortcuts(dev, connection.sendToShell)
  handleDialogRequests(connection)
  handleRightClickedWords(connection, dev)
  if (shellPage.checksWords) underlineMisspelledWords(connection)

  // Notify the main process when the window's state may have changed. The page sends only whether it has the focus. The
  // main process asks the browser for the rest, such as whether the window is maximised.
  const reportState = (event: Event) => {
    if (event.target === window || event.target === document) connection.sendToShell('state', document.hasFocus())
  }
  for (const type of ['load', 'focus', 'blur', 'resize', 'visibilitychange']) addEventListener(type, reportState, true)

  shellPage.ipc = connection.ipc
  shellPage.expose = (name, value) =>
    Object.defineProperty(globalThis, name, { value: deepFreeze(value), enumerable: true })
}

function deepFreeze(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  for (const item of Object.values(value)) deepFreeze(item)
  return Object.freeze(value)
}
