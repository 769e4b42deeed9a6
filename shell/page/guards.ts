import { runLast } from './events.ts'
import type { PageEnd } from './ipc.ts'

type TellShell = PageEnd['tellShell']

/** Asks before the page goes away, keeps it on its own origin and lets no second window open. */
export function guardNavigation(origin: string, tellShell: TellShell): void {
  // The shell turns a close into a question to the main process. A navigation of the page's own is no close.
  let leaving = false
  addEventListener('beforeunload', (event) => {
    if (!leaving) event.preventDefault()
  })
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument) return
    if (!event.destination.url.startsWith(`${origin}/`)) {
      event.preventDefault()
      tellShell('navigation-blocked', event.destination.url)
    } else if (event.downloadRequest === null) {
      leaving = true
      setTimeout(() => {
        leaving = false
      }, 1000)
    }
  })

  // Refused here, so that no window flashes up. What slips past is closed by the main process.
  const refuse = (url: string) => tellShell('open-blocked', new URL(url, location.href).href)
  window.open = (url) => {
    if (url) refuse(String(url))
    return null
  }
  const onClick = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '')
    if (!(link instanceof HTMLAnchorElement) || event.defaultPrevented || link.hasAttribute('download')) return
    // The browser opens none in a text that is being written. The editor does, except where a click selects a word.
    if (event.button === 0 && link.isContentEditable) return
    const asksForWindow = event.ctrlKey || event.metaKey || event.shiftKey || (link.target && link.target !== '_self')
    if (event.button !== 1 && !(event.button === 0 && asksForWindow)) return
    event.preventDefault()
    refuse(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', onClick)
}

/** Keeps the browser's own shortcuts (new tab, print, history, inspector …) from acting. */
export function guardShortcuts(dev: boolean, tellShell: TellShell): void {
  runLast('keydown', (event) => {
    const key = shortcutKey(event)
    // On a Mac, Control and Option move the cursor through the text.
    const mod = (event.metaKey || (event.ctrlKey && !isMac)) && !event.altKey
    if (dev && (key === 'f12' || (mod && event.shiftKey && key === 'i'))) return
    if (dev && (key === 'f5' || (mod && key === 'r'))) {
      event.preventDefault()
      tellShell('reload')
    } else if (mod && key === 'q') {
      event.preventDefault()
      tellShell('quit')
    } else if (belongsToBrowser(event, key, mod)) event.preventDefault()
  })
}

/** A key that writes another script counts by its place, as it does for the browser: Control+С copies in Russian. */
function shortcutKey({ key, code }: KeyboardEvent): string {
  const letter = /^Key(.)$/.exec(code)?.[1]
  return (key > '\u024f' && letter ? letter : key).toLowerCase()
}

const isMac = navigator.platform.startsWith('Mac')

function belongsToBrowser(event: KeyboardEvent, key: string, mod: boolean): boolean {
  if (key === 'f11') return false // the way out of full screen, and back
  if (/^f\d+$/.test(key) || (key === 'escape' && event.shiftKey)) return true
  if (event.altKey && !event.ctrlKey && !event.metaKey) return !isMac && /^(arrow(left|right)|home|[a-z])$/.test(key)
  if (!mod) return false
  if ('+-=_0'.includes(key)) return false // larger and smaller text
  // Select all, copy, paste, cut, undo, redo; with Shift redo and paste without format.
  if (key.length === 1) return !(event.shiftKey ? 'zv' : 'acvxzy').includes(key)
  return key === 'tab' || (event.shiftKey && key === 'delete')
}
