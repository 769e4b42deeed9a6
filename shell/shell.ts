/**
 * The desktop layer. It shows the application's windows in the installed Chromium-family browser, which this process
 * controls over a pipe. It knows about windows, pages and messages, but not about the journal.
 */

import { BrowserShell } from './browser-shell.ts'
import type { SaveDialog } from './save-dialog.ts'

export interface ShellOptions {
  /** Window class, by which desktops group and name the windows. */
  name: string
  /** The private https origin of the pages. There is no server for it: `serve` answers all its requests. */
  origin: string
  userDataDir: string
  /** Size of the first window. Later windows get the size that the browser's profile remembers. */
  size: { width: number; height: number }
  /** Allows the developer tools, and the keys that reload the page. */
  dev: boolean
  /** The bundled code of the script `shell/page/prelude.ts`. */
  prelude: string
  /**
   * The application's own script. It runs before the page's scripts, and only in the top frame of the private origin.
   * It can use `ipc` (see `PageIpc`) and `expose(name, value)`, which defines a global for the page.
   */
  bridge: string
  /**
   * Permissions of the pages, by their names in the DevTools protocol. All others are denied without asking the user.
   */
  permissions: string[]
  /** More browser arguments, such as `--headless`. */
  browserArgs?: string[]
  /** Returns the file for a page's request. `path` is decoded and has no query; `url` is the full URL. */
  serve(path: string, url: URL): Promise<ServedFile>
  /** Returns the result of a page's request. If this throws, the request fails in the page with the same error text. */
  handleRequest(window: ShellWindow, channel: string, args: unknown[]): unknown
  /** Receives a page's message that expects no response. */
  handleMessage(window: ShellWindow, channel: string, args: unknown[]): void
  /** Whether a frame inside the page may show this URL of another origin. Default: none may. */
  mayOpenFrame?(url: string): boolean
  /** Returns the misspelled ones among these words. Without this function, the pages underline nothing. */
  checkWords?(words: string[]): string[] | Promise<string[]>
  /** Replaces some of the dialogs, for example in tests, where nobody can answer them. */
  dialogs?: Partial<Dialogs>
  /** Called when a message box could not be shown anywhere. Its cancel button then counts as chosen. */
  onMessageBoxNotShown?(box: MessageBox): void
}

export interface ServedFile {
  status?: number
  headers: Record<string, string>
  body: Uint8Array
}

export interface Shell {
  readonly windows: ReadonlySet<ShellWindow>
  readonly focusedWindow: ShellWindow | null
  /** Name and version of the browser, such as "Chrome/140.0.7339.80". Null until the browser has started. */
  readonly browserVersion: string | null
  readonly dialogs: Dialogs
  /**
   * Starts the browser. Rejects if none is installed or if it can't start. `createWindow` does this too if necessary.
   */
  start(): Promise<void>
  /** Opens a window. Resolves when its page begins to load, before the window's "loaded" event. */
  createWindow(route: string, options?: { fullscreen?: boolean }): Promise<ShellWindow>
  /** Makes all pages check their spelling again. Call this when the languages or the user's own words have changed. */
  recheckSpelling(): void
  /** Closes the browser with all its windows. The pages aren't asked whether they may be closed. */
  exit(): Promise<void>
  on<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void): this
  off<E extends keyof ShellEvents>(event: E, listener: (...args: ShellEvents[E]) => void): this
}

export interface ShellEvents {
  /** The last window has closed. Not emitted when the windows close because the browser ends. */
  'window-all-closed': []
  /** The browser ended although `exit` wasn't called. All windows are closed now, and new windows can be created. */
  'browser-exit': [exit: { code: number | null; signal: string | null }]
}

export interface WindowState {
  isMaximized: boolean
  isFullScreen: boolean
  isFocused: boolean
}

export interface ShellWindow {
  readonly state: WindowState
  /** URL of the page. Empty until the first page loads. */
  readonly url: string
  readonly isLoading: boolean
  readonly isCrashed: boolean
  /**
   * Whether a page of the application is loaded and receives messages. False if the page couldn't be loaded and the
   * browser shows its own error page instead.
   */
  readonly hasPage: boolean
  readonly isDestroyed: boolean
  readonly isMinimized: boolean
  /** Exists and is not minimised. */
  readonly isVisible: boolean
  readonly isEnabled: boolean
  /** Sends a message to the page. The message is lost if the page hasn't loaded its scripts yet. */
  send(channel: string, ...args: unknown[]): void
  setState(state: 'normal' | 'minimized' | 'maximized' | 'fullscreen'): Promise<void>
  /** Restores the window if it is minimised, raises it and gives it the keyboard focus. */
  focus(): Promise<void>
  /** Enables or disables all input to the window. Message boxes over a disabled window still accept input. */
  setEnabled(enabled: boolean): void
  reload(): Promise<void>
  /** Closes the window without asking the page whether it may be closed, and without a "close" event. */
  destroy(): void
  /** Replaces the word of the last "misspelled-word" event with `text`, as if the user had typed it. */
  replaceClickedWord(text: string): Promise<void>
  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): this
  off<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): this
}

export interface WindowEvents {
  /** The user wants to close the window. The window closes unless a listener calls `preventDefault`. */
  close: [request: { preventDefault(): void }]
  closed: []
  loaded: []
  /** The page's process has crashed. Call the window's `reload` method to restore the page. */
  crashed: []
  state: [state: WindowState]
  /** The user pressed the shortcut that quits the application. */
  quit: []
  /** The user pressed a shortcut that reloads the page. Only in development. */
  reload: []
  /** The page tried to open a new window, for example with a link to a website. The shell has blocked this. */
  'open-blocked': [url: string]
  'navigation-blocked': [url: string]
  /** An error that the page did not catch, or wrote to its console. */
  'page-error': [error: PageError]
  /** A misspelled word was right-clicked. */
  'misspelled-word': [click: { word: string; x: number; y: number }]
}

export interface PageError {
  /** The name of the error's class. */
  kind: string
  /** The script, line and column where the error happened. */
  place: string
  /** The full text of the error, as in the browser's console. It may contain what the user has written. */
  text: string
}

export interface MessageBox {
  message: string
  detail?: string
  buttons: string[]
  /** Index of the button that has the focus when the box opens. */
  defaultButton: number
  /** Index of the button that Escape chooses. It also counts as chosen if the box can't be shown. */
  cancelButton: number
}

export interface Dialogs {
  /**
   * Returns the index of the chosen button. The box is drawn over the window's page. If that isn't possible, it opens
   * in a window of its own.
   */
  messageBox(window: ShellWindow | null, box: MessageBox): Promise<number>
  /** Opens a menu at the mouse pointer. Returns the index of the chosen item, or null if the user chose none. */
  menu(window: ShellWindow, items: string[]): Promise<number | null>
  /**
   * Asks the user where to save a file, and disables the window in the meantime. Returns the path, or null if the user
   * cancels.
   */
  saveFile(window: ShellWindow | null, dialog: SaveDialog): Promise<string | null>
}

export function createShell(options: ShellOptions): Shell {
  return new BrowserShell(options)
}
