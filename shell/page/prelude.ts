/**
 * The shell's own script in a page. It runs in every frame, before the page's scripts, but only connects to the main
 * process in the top frame of the private origin. `BrowserShell` inserts the definition of `shellPage` before this
 * script.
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
  /** The shell's script sets `ipc` and `expose`. The application's own script runs next and uses them. */
  ipc?: PageIpc
  expose?: (name: string, value: unknown) => void
}

const globals = globalThis as unknown as Record<string, unknown>
const write = globals[shellPage.binding] as (text: string) => void
delete globals[shellPage.binding]

if (window.top === window && location.href.startsWith(`${shellPage.origin}/`)) {
  const { origin, dev } = shellPage
  const connection = connectToMain(write)
  // Pass `connection.receive` to the main process, which calls it to send messages to the page. The main process can
  // read the arguments of `console.debug`. A global function would also work, but the page's scripts could call it,
  // too.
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
