import { addLastListener } from './events.ts'
import type { MainConnection } from './main-connection.ts'

type SendToShell = MainConnection['sendToShell']

/** Keeps the page on the private origin, blocks new windows, and makes the browser ask before it closes the page. */
export function guardNavigation(origin: string, sendToShell: SendToShell): void {
  // Preventing `beforeunload` makes the browser ask before it closes the page. The shell answers that question itself
  // and emits the window's "close" event. A navigation within the private origin doesn't close the window.
  let isNavigating = false
  addEventListener('beforeunload', (event) => {
    if (!isNavigating) event.preventDefault()
  })
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument) return
    if (!event.destination.url.startsWith(`${origin}/`)) {
      event.preventDefault()
      sendToShell('navigation-blocked', event.destination.url)
    } else if (event.downloadRequest === null) {
      isNavigating = true
      // The page may stay after all. Then the browser must ask again before it closes the page.
      setTimeout(() => {
        isNavigating = false
      }, 1000)
    }
  })

  // Block new windows here, before they appear for a moment. The main process closes those that this misses.
  const reportBlockedWindow = (url: string) => sendToShell('open-blocked', new URL(url, location.href).href)
  window.open = (url) => {
    if (url) reportBlockedWindow(String(url))
    return null
  }
  const onClick = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '')
    if (!(link instanceof HTMLAnchorElement) || event.defaultPrevented || link.hasAttribute('download')) return
    // The browser doesn't open links in editable text. The editor opens them itself, unless the click selects text.
    if (event.button === 0 && link.isContentEditable) return
    const opensNewWindow = event.ctrlKey || event.metaKey || event.shiftKey || (link.target && link.target !== '_self')
    if (event.button !== 1 && !(event.button === 0 && opensNewWindow)) return
    event.preventDefault()
    reportBlockedWindow(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', onClick)
}

/** Blocks the browser's own shortcuts (new tab, print, history, inspector …). */
export function guardShortcuts(dev: boolean, sendToShell: SendToShell): void {
  addLastListener('keydown', (event) => {
    const key = shortcutKey(event)
    // On a Mac, shortcuts use Command. Control and Option move the cursor in a text.
    const mod = (event.metaKey || (event.ctrlKey && !isMac)) && !event.altKey
    if (dev && (key === 'f12' || (mod && event.shiftKey && key === 'i'))) return
    if (dev && (key === 'f5' || (mod && key === 'r'))) {
      event.preventDefault()
      sendToShell('reload')
    } else if (mod && key === 'q') {
      event.preventDefault()
      sendToShell('quit')
    } else if (isBrowserShortcut(event, key, mod)) event.preventDefault()
  })
}

const LAST_LATIN_LETTER = '\u024f'

/**
 * Returns the pressed key in lower case. A key that types a letter of another alphabet counts as the Latin letter at
 * the same place of the keyboard, as it does for the browser: Control+С copies on a Russian keyboard.
 */
function shortcutKey({ key, code }: KeyboardEvent): string {
  const latinLetter = /^Key(.)$/.exec(code)?.[1]
  return (key > LAST_LATIN_LETTER && latinLetter ? latinLetter : key).toLowerCase()
}

const isMac = navigator.platform.startsWith('Mac')

function isBrowserShortcut(event: KeyboardEvent, key: string, mod: boolean): boolean {
  if (key === 'f11') return false // enters and leaves full screen
  if (/^f\d+$/.test(key) || (key === 'escape' && event.shiftKey)) return true
  if (event.altKey && !event.ctrlKey && !event.metaKey) return !isMac && /^(arrow(left|right)|home|[a-z])$/.test(key)
  if (!mod) return false
  if ('+-=_0'.includes(key)) return false // zoom
  // Allow select all, copy, paste, cut, undo and redo; with Shift, allow redo and paste without formatting.
  if (key.length === 1) return !(event.shiftKey ? 'zv' : 'acvxzy').includes(key)
  return key === 'tab' || (event.shiftKey && key === 'delete')
}
