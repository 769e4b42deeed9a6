import { EventEmitter } from 'node:events'
import type { Cdp, Params } from './cdp.ts'
import type { Message, PageDialog } from './messages.ts'
import { PageConnection } from './page-connection.ts'
import { PageDialogs } from './page-dialogs.ts'
import {
  describeConsoleError,
  describeException,
  type ExceptionThrown,
  type RemoteValue,
  type Stack,
} from './page-errors.ts'
import type { ShellOptions, ShellWindow, WindowEvents, WindowState } from './shell.ts'
import { changeWindowMode, readWindowMode, type WindowMode } from './window-mode.ts'

/**
 * Name of the global function that sends text from a page to this process. The shell's own script in the page
 * (`prelude.ts`) hides the function from other scripts.
 */
export const BINDING = '__shell'

/** If a response is too large for a message, the page fetches it from a URL under this path of the private origin. */
export const DOWNLOAD_PATH = '/.shell/'

/**
 * If a window opens in full screen on GNOME, its title bar is behind GNOME's top bar after it leaves full screen. On
 * GNOME, a window therefore enters full screen only after its page has loaded.
 */
const IS_GNOME = /GNOME/.test(process.env.XDG_CURRENT_DESKTOP ?? '')

/** A window with its page. Controls both over the DevTools protocol, and exchanges messages with the page's scripts. */
export class AppWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  readonly targetId: string
  readonly sessionId: string
  state: WindowState = { isMaximized: false, isFullScreen: false, isFocused: false }
  url = ''
  isLoading = true
  isCrashed = false
  isDestroyed = false
  isMinimized = false
  isEnabled = true
  connection: PageConnection | undefined

  readonly #cdp: Cdp
  readonly #options: ShellOptions
  readonly #dialogs = new PageDialogs((name, ...args) => this.#sendToShellScript(name, ...args))
  /** Id of the JavaScript context in which the page's scripts run. Frames have contexts of their own. */
  #pageContextId: number | undefined
  /** Whether the page may close or reload without a "close" event. */
  #canUnload = false
  #isFocused = false
  /**
   * Whether the window was in full screen when it was minimised. If it was, restoring the window makes it full screen
   * again.
   */
  #wasFullScreen = false

  constructor(cdp: Cdp, targetId: string, sessionId: string, options: ShellOptions) {
    super()
    this.#cdp = cdp
    this.targetId = targetId
    this.sessionId = sessionId
    this.#options = options
  }

  get isVisible(): boolean {
    return !this.isDestroyed && !this.isMinimized
  }

  get hasPage(): boolean {
    return this.connection !== undefined
  }

  /** Prepares the page before the browser loads it. The script `source` then runs before the page's own scripts. */
  async prepare(source: string, fullscreen: boolean): Promise<void> {
    this.#listenToBrowser()
    if (fullscreen && IS_GNOME) this.once('loaded', () => this.setState('fullscreen').catch(() => {}))
    await Promise.all([
      this.#call('Page.enable'),
      this.#call('Runtime.enable'),
      this.#call('Inspector.enable'),
      this.#call('Runtime.addBinding', { name: BINDING }),
      this.#call('Page.addScriptToEvaluateOnNewDocument', { source }),
      fullscreen && !IS_GNOME && this.setState('fullscreen'),
    ])
  }

  send(channel: string, ...args: unknown[]): void {
    void this.connection?.send('notice', 0, channel, args)
  }

  async setState(mode: WindowMode): Promise<void> {
    if (mode === 'minimized') this.#wasFullScreen = this.state.isFullScreen
    await changeWindowMode(this.#cdp, this.targetId, mode)
    await this.#updateState()
  }

  async focus(): Promise<void> {
    if (this.isMinimized) await this.setState('normal')
    await this.#call('Page.bringToFront')
  }

  setEnabled(enabled: boolean): void {
    this.isEnabled = enabled
    this.#applyEnabled()
  }

  async reload(): Promise<void> {
    this.#canUnload = true
    if (this.isCrashed) await this.#call('Page.navigate', { url: this.url })
    else await this.#call('Page.reload')
  }

  destroy(): void {
    this.#canUnload = true
    this.#cdp.post('Target.closeTarget', { targetId: this.targetId })
  }

  async replaceClickedWord(text: string): Promise<void> {
    await this.#sendToShellScript('replace-word', text)
  }

  recheckSpelling(): void {
    void this.#sendToShellScript('recheck-words')
  }

  /**
   * Shows a message box or menu over the page. Returns the index of the chosen button, or undefined if the page can't
   * show the dialog.
   */
  async showDialog(dialog: PageDialog): Promise<number | undefined> {
    if (!this.connection) return
    const choice = this.#dialogs.show(dialog)
    this.#applyEnabled()
    const index = await choice
    this.#applyEnabled()
    return index
  }

  handleClosed(): void {
    this.isDestroyed = true
    this.#disconnectPage()
    this.#cdp.removeSessionListeners(this.sessionId)
    this.emit('closed')
  }

  #call<Result = unknown>(method: string, params?: Params): Promise<Result> {
    return this.#cdp.send(method, params, this.sessionId)
  }

  #post(method: string, params?: Params): void {
    this.#cdp.post(method, params, this.sessionId)
  }

  async #sendToShellScript(name: string, ...args: unknown[]): Promise<void> {
    await this.connection?.send('shell', 0, name, args)
  }

  /**
   * Blocks all input to a disabled page, unless a message box or menu is open. These are modal, so the user can answer
   * them but can't reach the page behind them.
   */
  #applyEnabled(): void {
    this.#post('Input.setIgnoreInputEvents', { ignore: !this.isEnabled && !this.#dialogs.hasOpenDialog })
  }

  #on<Event>(method: string, listener: (event: Event) => void): void {
    this.#cdp.on<Event>(method, listener, this.sessionId)
  }

  #listenToBrowser(): void {
    this.#listenToScripts()
    this.#listenToLoading()
    this.#on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#handleUnload()
    })
    this.#on('Inspector.targetCrashed', () => {
      this.isCrashed = true
      this.isLoading = false
      this.#disconnectPage()
      this.emit('crashed')
    })
    // The shell's own script in the page already blocks and reports new windows. The browser sends this event only for
    // windows that the script has missed.
    this.#on<{ url: string }>('Page.windowOpen', ({ url }) => this.emit('open-blocked', url))
  }

  #listenToScripts(): void {
    this.#on<ContextCreated>('Runtime.executionContextCreated', ({ context }) => {
      const isPageContext = context.auxData.isDefault && this.#isTopFrame(context.auxData.frameId)
      if (!isPageContext) return
      this.#disconnectPage()
      this.#canUnload = false
      if (context.origin === this.#options.origin) this.#pageContextId = context.id
    })
    this.#on<ConsoleCalled>('Runtime.consoleAPICalled', ({ type, executionContextId, args, stackTrace }) => {
      if (executionContextId !== this.#pageContextId) return
      const [receiver] = args
      // The shell's own script in the page (`prelude.ts`) calls `console.debug` with the function that receives our
      // messages. This is how we get that function.
      if (type === 'debug' && !this.connection && receiver?.type === 'function')
        return this.#connectPage(receiver.objectId)
      if (type === 'error') this.emit('page-error', describeConsoleError(args, stackTrace, this.#options.origin))
      this.#releaseValues(...args)
    })
    this.#on<ExceptionThrown>('Runtime.exceptionThrown', (thrown) => {
      const { executionContextId, exception } = thrown.exceptionDetails
      if (executionContextId === this.#pageContextId) {
        this.emit('page-error', describeException(thrown, this.#options.origin))
      }
      this.#releaseValues(exception)
    })
    this.#on<BindingCalled>('Runtime.bindingCalled', ({ name, executionContextId, payload }) => {
      const isFromPage = name === BINDING && executionContextId === this.#pageContextId
      if (isFromPage && this.connection) this.#receive(this.connection, payload)
    })
  }

  #listenToLoading(): void {
    this.#on<FrameEvent>('Page.frameStartedLoading', ({ frameId }) => {
      if (this.#isTopFrame(frameId)) this.isLoading = true
    })
    // The browser also sends this event after a blocked navigation, when no page loads.
    this.#on<FrameEvent>('Page.frameStoppedLoading', ({ frameId }) => {
      if (this.#isTopFrame(frameId)) this.isLoading = false
    })
    this.#on('Page.loadEventFired', () => {
      this.isLoading = false
      this.emit('loaded')
    })
    this.#on<FrameNavigated>('Page.frameNavigated', ({ frame }) => {
      if (this.#isTopFrame(frame.id)) this.url = frame.url + (frame.urlFragment ?? '')
    })
    this.#on<FrameEvent & { url: string }>('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (this.#isTopFrame(frameId)) this.url = url
    })
  }

  /** The page's top frame has the same id as the window's target. */
  #isTopFrame(frameId: string): boolean {
    return frameId === this.targetId
  }

  /** Called when the browser asks whether the page may be closed or reloaded. */
  #handleUnload(): void {
    this.#post('Page.handleJavaScriptDialog', { accept: this.#canUnload })
    // Request closing only if the user wants to close the window, and not if they chose "Reload" in the browser's title
    // bar menu. After "Reload", `isLoading` is true. The response above has refused the reload, so no unsaved text is
    // lost.
    if (!this.isLoading && !this.#canUnload) this.#requestClose()
  }

  /** Releases logged values. Otherwise the page would keep them in memory for ever. */
  #releaseValues(...logged: (RemoteValue | undefined)[]): void {
    for (const value of logged) {
      if (value?.objectId) this.#post('Runtime.releaseObject', { objectId: value.objectId })
    }
  }

  #requestClose(): void {
    let isPrevented = false
    const preventDefault = () => {
      isPrevented = true
    }
    this.emit('close', { preventDefault })
    if (!isPrevented) this.destroy()
  }

  /** `objectId` is the handle of the function in the page that receives our messages. */
  #connectPage(objectId: string): void {
    let receiverId = objectId
    const callReceiver = <Result>(functionDeclaration: string, more: Params) =>
      this.#call<Result>('Runtime.callFunctionOn', { objectId: receiverId, functionDeclaration, ...more })
    const write = (text: string) =>
      callReceiver('function (text) { this(text) }', { arguments: [{ value: text }], silent: true }).then(
        () => {},
        () => {}, // the page has closed in the meantime
      )
    this.connection = new PageConnection(write, this.#options.origin + DOWNLOAD_PATH)
    // Remove the crashed page from the history. If the user went back to it, the current page would unload, and we
    // would take that for a request to close the window.
    if (this.isCrashed) this.#post('Page.resetNavigationHistory')
    this.isCrashed = false

    // The page has logged the function that receives our messages, and `console.clear()` in the page would release all
    // logged values. Get a second handle of the function, in a group of our own that `console.clear()` doesn't affect.
    callReceiver<{ result: { objectId: string } }>('function () { return this }', { objectGroup: 'shell' }).then(
      ({ result }) => {
        receiverId = result.objectId
      },
      () => {},
    )
    // The browser only asks before it closes a page if the user has interacted with the page. Simulate an interaction.
    this.#post('Runtime.evaluate', { expression: '0', userGesture: true })
  }

  #disconnectPage(): void {
    this.connection = undefined
    this.#pageContextId = undefined
    this.#dialogs.closeAll()
  }

  #receive(connection: PageConnection, text: string): void {
    let message: Message | undefined
    try {
      message = connection.receive(text)
    } catch {
      return // ignore malformed messages, so that a page can't crash this process
    }
    if (!message) return
    const [kind, id, channel, args] = message
    if (kind === 'shell') this.#handleShellMessage(channel, args)
    else if (kind === 'send') this.#options.handleMessage(this, channel, args)
    else if (kind === 'request') void this.#handleRequest(connection, id, channel, args)
  }

  async #handleRequest(connection: PageConnection, id: number, channel: string, args: unknown[]): Promise<void> {
    try {
      void connection.send('result', id, '', [await this.#options.handleRequest(this, channel, args)])
    } catch (error) {
      void connection.send('error', id, '', [error instanceof Error ? error.message : String(error)])
    }
  }

  /** Handles a message from the shell's own script. The arguments can have any type, since they come from a page. */
  #handleShellMessage(name: string, [first, second, third]: unknown[]): void {
    if (name === 'state') {
      this.#isFocused = first === true
      this.#updateStateInBackground()
    } else if (name === 'quit' || name === 'reload') this.emit(name)
    else if (name === 'open-blocked' || name === 'navigation-blocked') this.emit(name, String(first))
    else if (name === 'dialog-shown') this.#dialogs.handleShown(Number(first))
    else if (name === 'dialog-answered') this.#dialogs.handleChoice(Number(first), Number(second))
    else if (name === 'check-words' && Array.isArray(first)) void this.#checkWords(first.map(String))
    else if (name === 'word-clicked') void this.#reportIfMisspelled(String(first), Number(second), Number(third))
  }

  async #findMisspelled(words: string[]): Promise<string[]> {
    try {
      return (await this.#options.checkWords?.(words)) ?? []
    } catch {
      return [] // without a spelling checker, all words count as correct
    }
  }

  async #checkWords(words: string[]): Promise<void> {
    await this.#sendToShellScript('words-checked', await this.#findMisspelled(words))
  }

  async #reportIfMisspelled(word: string, x: number, y: number): Promise<void> {
    if ((await this.#findMisspelled([word])).length > 0) this.emit('misspelled-word', { word, x, y })
  }

  /**
   * Asks the browser for the window's state, and emits "state" if it has changed. The browser has no event for this, so
   * the shell's script in the page reports when the state may have changed.
   */
  async #updateState(): Promise<void> {
    const mode = await readWindowMode(this.#cdp, this.targetId)
    const isRestored = this.isMinimized && mode !== 'minimized'
    this.isMinimized = mode === 'minimized'
    const state: WindowState = {
      isMaximized: mode === 'maximized',
      isFullScreen: mode === 'fullscreen',
      isFocused: this.#isFocused,
    }
    const hasChanged = Object.entries(state).some(([name, value]) => this.state[name as keyof WindowState] !== value)
    this.state = state
    if (hasChanged) this.emit('state', state)
    if (!isRestored) return
    this.#post('Page.bringToFront') // otherwise the page doesn't get the keyboard focus back
    const shouldReturnToFullScreen = this.#wasFullScreen && mode === 'normal'
    this.#wasFullScreen = false
    if (shouldReturnToFullScreen) await this.setState('fullscreen')
  }

  #updateStateInBackground(): void {
    this.#updateState().catch(() => {}) // the window has closed
  }
}

interface FrameEvent {
  frameId: string
}

interface ContextCreated {
  context: { id: number; origin: string; auxData: { isDefault: boolean; frameId: string } }
}

interface ConsoleCalled {
  type: string
  executionContextId: number
  args: (RemoteValue & { objectId: string })[]
  stackTrace?: Stack
}

interface BindingCalled {
  name: string
  executionContextId: number
  payload: string
}

interface FrameNavigated {
  frame: { id: string; url: string; urlFragment?: string }
}
