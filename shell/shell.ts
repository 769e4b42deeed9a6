/**
 * The desktop layer: the application's windows, shown by the installed Chromium-family browser that this process
 * drives over a pipe. It knows pages, requests and bytes, and nothing of what they are about.
 */

import { BrowserShell } from './browser-shell.ts'
import type { SaveDialog } from './save-dialog.ts'

export interface ShellOptions {
  /** Class name of the windows, by which desktops group and name them. */
  name: string
  /** The private https origin that the pages live under. No network can answer it; `serve` does. */
  origin: string
  userDataDir: string
  /** Of the first window; later ones take the size that the profile remembers. */
  size: { width: number; height: number }
  /** Allows developer tools and reloading by key. */
  dev: boolean
  /** `shell/page/prelude.ts`, bundled into one script. */
  prelude: string
  /**
   * The application's own script, run before any script of the page and only in the top frame of the private origin.
   * `ipc` (the `PageIpc` of `wire.ts`) and `expose(name, value)` are defined around it.
   */
  bridge: string
  /** DevTools names of the permissions that pages have; every other one is denied without asking. */
  permissions: string[]
  /** More browser arguments, such as `--headless`. */
  browserArgs?: string[]
  /** `path` is decoded and has no query; `url` is the address as the page asked for it. */
  serve(path: string, url: URL): Promise<ServedFile>
  /** Answers a request of a page; what it throws reaches the page as an error with the same text. */
  answer(window: ShellWindow, channel: string, args: unknown[]): unknown
  /** Takes a one-way message of a page. */
  message(window: ShellWindow, channel: string, args: unknown[]): void
  /** Whether a frame inside the page may show this address of another origin. Default: none may. */
  mayOpenFrame?(url: string): boolean
  /** Which of these words are misspelled. Without it nothing is underlined. */
  checkWords?(words: string[]): string[] | Promise<string[]>
  /** Stand-ins for the boxes and menus that wait for a person. */
  dialogs?: Partial<Dialogs>
  /** Told of a message box that could not be shown anywhere and was answered with its cancel button. */
  onUnshownBox?(box: MessageBox): void
}

export interface ServedFile {
  status?: number
  headers: Record<string, string>
  body: Uint8Array
}

export interface Shell {
  readonly windows: ReadonlySet<ShellWindow>
  readonly focusedWindow: ShellWindow | null
  /** Name and version of the browser, such as "Chrome/140.0.7339.80", once it runs. */
  readonly browserVersion: string | null
  readonly dialogs: Dialogs
  /** Starts the browser; `createWindow` does so too when none runs. Rejects when there is none or it refuses. */
  start(): Promise<void>
  /** Resolves once the window stands and its page begins to load; its "loaded" event is still to come. */
  createWindow(route: string, options?: { fullscreen?: boolean }): Promise<ShellWindow>
  /** Lets every page check its words again, after the languages or the user's own words changed. */
  recheckSpelling(): void
  /** Ends the browser with all windows, without asking the pages. */
  exit(): Promise<void>
  on<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void): this
  off<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void): this
}

export interface ShellEvents {
  /** Not sent for windows that end with the browser. */
  'window-all-closed': []
  /** The browser ended without `exit`. Its windows are closed by then, and new ones can be created. */
  'browser-exit': [how: { code: number | null; signal: string | null }]
}

export interface WindowState {
  isMaximized: boolean
  isFullScreen: boolean
  isFocused: boolean
}

export interface ShellWindow {
  readonly state: WindowState
  /** Address of the page, empty before the first one. */
  readonly url: string
  readonly isLoading: boolean
  readonly isCrashed: boolean
  /** Whether a page of the application is there and hears what is sent. Where none could be loaded, the browser shows its own. */
  readonly hasPage: boolean
  readonly isDestroyed: boolean
  readonly isMinimized: boolean
  /** Exists and is not minimised. */
  readonly isVisible: boolean
  readonly isEnabled: boolean
  /** Sends a notice to the page. One that has not loaded its scripts yet misses it. */
  send(channel: string, ...args: unknown[]): void
  setState(state: 'normal' | 'minimized' | 'maximized' | 'fullscreen'): Promise<void>
  /** Restores the window if need be, raises it and gives it the keyboard. */
  focus(): Promise<void>
  /** A disabled window takes no input, save for message boxes over it. */
  setEnabled(enabled: boolean): void
  reload(): Promise<void>
  /** Closes the window without asking anyone. */
  destroy(): void
  /** Puts `text` in place of the word of the last "misspelled-word" event, as if it had been typed. */
  replaceClickedWord(text: string): Promise<void>
  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): this
  off<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): this
}

export interface WindowEvents {
  /** The user wants to close the window, which happens unless a listener prevents it. */
  close: [request: { preventDefault(): void }]
  closed: []
  loaded: []
  /** The page's process died. `reload` brings the page back. */
  crashed: []
  state: [state: WindowState]
  /** The platform's quit keys. */
  quit: []
  /** The keys that reload a page, in development. */
  reload: []
  /** The page wanted a new window, which was refused. */
  'open-blocked': [url: string]
  'navigation-blocked': [url: string]
  /** An error that the page did not catch, or wrote to its console. */
  fault: [fault: PageFault]
  /** A misspelled word was right-clicked. */
  'misspelled-word': [click: { word: string; x: number; y: number }]
}

export interface PageFault {
  /** The name of the error's class. */
  kind: string
  /** The script, line and column. */
  place: string
  /** All that the browser's console would show of it, which may quote what the page was working on. */
  text: string
}

export interface MessageBox {
  message: string
  detail?: string
  buttons: string[]
  /** Index of the button that has the focus first. */
  defaultButton: number
  /** Index of the button that Escape stands for, and a box that could not be shown. */
  cancelButton: number
}

export interface Dialogs {
  /** Answers the index of the chosen button. The box stands over the window, or on its own without a usable one. */
  messageBox(window: ShellWindow | null, box: MessageBox): Promise<number>
  /** Answers the index of the chosen item, or null. Opens at the pointer. */
  menu(window: ShellWindow, items: string[]): Promise<number | null>
  /** Answers the chosen path, or null. The window takes no input meanwhile. */
  saveFile(window: ShellWindow | null, dialog: SaveDialog): Promise<string | null>
}

export function createShell(options: ShellOptions): Shell {
  return new BrowserShell(options)
}
