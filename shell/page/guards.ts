import { addLastListener } from './events.ts'
import type { MainConnection } from './main-connection.ts'

type SendToShell = MainConnection['sendToShell']

/** Milliseconds after which a navigation counts as failed if the old page is still open. */
const NAVIGATION_TIMEOUT_MS = 1000

/** Keeps the page on the private origin, blocks new windows, and makes the browser ask before it closes the page. */
export function guardNavigation(origin: string, sendToShell: SendToShell): void {
  let mayCloseWithoutAsking = false
  const allowClosingBriefly = () => {
    mayCloseWithoutAsking = true
    // If the navigation fails, the page stays open. The browser must then ask again before it closes the page.
    setTimeout(() => {
      mayCloseWithoutAsking = false
    }, NAVIGATION_TIMEOUT_MS)
  }
  navigation.addEventListener('navigate', (event) => {
    const { destination } = event
    if (destination.sameDocument) return
    const leavesOrigin = !destination.url.startsWith(`${origin}/`)
    const isDownload = event.downloadRequest !== null
    if (leavesOrigin) {
      event.preventDefault()
      sendToShell('navigation-blocked', destination.url)
    } else if (!isDownload) {
      allowClosingBriefly()
    }
  })
  // Preventing `beforeunload` makes the browser ask before it closes the page. The shell answers that question itself
  // and emits the window's "close" event. A navigation within the private origin needs no question, since the window
  // stays open.
  addEventListener('beforeunload', (event) => {
    if (!mayCloseWithoutAsking) event.preventDefault()
  })
  blockNewWindows(sendToShell)
}

/**
 * Blocks new windows and reports their URLs. The main process closes all windows that this misses, but only after they
 * have appeared for a moment.
 */
function blockNewWindows(sendToShell: SendToShell): void {
  const reportBlockedWindow = (url: string) => sendToShell('open-blocked', new URL(url, location.href).href)
  window.open = (url) => {
    if (url) reportBlockedWindow(String(url))
    return null
  }
  const handleClick = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '')
    if (!(link instanceof HTMLAnchorElement) || event.defaultPrevented || !opensNewWindow(link, event)) return
    event.preventDefault()
    reportBlockedWindow(link.href)
  }
  addEventListener('click', handleClick)
  addEventListener('auxclick', handleClick)
}

function opensNewWindow(link: HTMLAnchorElement, event: MouseEvent): boolean {
  const isMainButton = event.button === 0
  const isMiddleButton = event.button === 1
  if (link.hasAttribute('download')) return false
  // A click on a link in editable text opens no new window. The browser ignores the click, and the editor opens the
  // link itself, unless the click selects text.
  if (isMainButton && link.isContentEditable) return false
  const hasOtherTarget = link.target !== '' && link.target !== '_self'
  const isForNewWindow = event.ctrlKey || event.metaKey || event.shiftKey || hasOtherTarget
  return isMiddleButton || (isMainButton && isForNewWindow)
}

/**
 * Blocks the browser's own shortcuts (new tab, print, history, inspector …). The shell handles the shortcuts for
 * quitting and, in development, for reloading.
 */
export function replaceBrowserShortcuts(dev: boolean, sendToShell: SendToShell): void {
  addLastListener('keydown', (event) => {
    const key = getShortcutKey(event)
    const hasCommandKey = isCommandKeyPressed(event)
    const opensInspector = key === 'f12' || (hasCommandKey && event.shiftKey && key === 'i')
    const reloads = key === 'f5' || (hasCommandKey && key === 'r')
    if (dev && opensInspector) return
    if (dev && reloads) {
      event.preventDefault()
      sendToShell('reload')
    } else if (hasCommandKey && key === 'q') {
      event.preventDefault()
      sendToShell('quit')
    } else if (isUnwantedBrowserShortcut(event, key)) {
      event.preventDefault()
    }
  })
}

const isMac = navigator.platform.startsWith('Mac')

/** On a Mac, shortcuts use Command. Control and Option move the cursor in a text. */
function isCommandKeyPressed({ metaKey, ctrlKey, altKey }: KeyboardEvent): boolean {
  return (metaKey || (ctrlKey && !isMac)) && !altKey
}

const LAST_LATIN_LETTER = '\u024f'

/**
 * Returns the pressed key in lower case. If the key types a letter of another alphabet, returns the Latin letter at the
 * same place of the keyboard. Browsers do the same: on a Russian keyboard, Control+Ф selects everything, because Ф is
 * in the place of A.
 */
function getShortcutKey({ key, code }: KeyboardEvent): string {
  const latinLetter = /^Key(.)$/.exec(code)?.[1]
  const isOtherAlphabet = key > LAST_LATIN_LETTER
  return (isOtherAlphabet && latinLetter ? latinLetter : key).toLowerCase()
}

function isUnwantedBrowserShortcut(event: KeyboardEvent, key: string): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey } = event
  const isFunctionKey = /^f\d+$/.test(key)
  if (isFunctionKey) return key !== 'f11' // F11 enters and leaves full screen
  const opensTaskManager = shiftKey && key === 'escape'
  if (opensTaskManager) return true
  const hasOnlyAltKey = altKey && !ctrlKey && !metaKey
  if (hasOnlyAltKey) return !isMac && /^(arrow(left|right)|home|[a-z])$/.test(key)
  if (!isCommandKeyPressed(event)) return false

  const zoomKeys = '+-=_0'
  // These keys select all, copy, paste, cut, undo and redo. With Shift, they redo and paste without formatting.
  const editingKeys = shiftKey ? 'zv' : 'acvxzy'
  const isCharacter = key.length === 1
  if (isCharacter) return !zoomKeys.includes(key) && !editingKeys.includes(key)
  const clearsBrowsingData = shiftKey && key === 'delete'
  return key === 'tab' || clearsBrowsingData
}
