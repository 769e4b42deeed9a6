import { EventEmitter } from 'node:events'
import type { Cdp, Params } from './cdp.ts'
import {
  describeConsoleError,
  describeException,
  type ExceptionThrown,
  type RemoteValue,
  type Stack,
} from './page-faults.ts'
import { PageLink } from './page-link.ts'
import { changePlacement, type Placement, readPlacement } from './placement.ts'
import { Questions } from './questions.ts'
import type { ShellOptions, ShellWindow, WindowEvents, WindowState } from './shell.ts'
import type { Message, Question } from './wire.ts'

/** Name of the function in the page that writes to this process. The prelude takes it away before any other script runs. */
export const BINDING = '__shell'

/** Paths under the private origin that hold answers too large for a message. */
export const LENT_BYTES = '/.shell/'

/** It puts a window that was full screen before it was ever seen under its top bar, title bar and all, once that is left. */
const IS_GNOME = /GNOME/.test(process.env.XDG_CURRENT_DESKTOP ?? '')

/** One window with its page: a session of the browser's protocol, and the line to the page's scripts. */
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
  link: PageLink | undefined

  readonly #cdp: Cdp
  readonly #options: ShellOptions
  readonly #questions = new Questions((name, ...args) => this.#tellPage(name, ...args))
  /** The world of the page's own scripts; frames have others. */
  #context: number | undefined
  /** Whether the page may go away without a question. */
  #mayLeave = false
  #isFocused = false
  /** Minimised from full screen, to which it returns. */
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
    return this.link !== undefined
  }

  /** Sets up the page while it waits, so that `source` runs before any of its scripts. */
  async prepare(source: string, fullscreen: boolean): Promise<void> {
    this.#listen()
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
    void this.link?.send('notice', 0, channel, args)
  }

  async setState(placement: Placement): Promise<void> {
    if (placement === 'minimized') this.#wasFullScreen = this.state.isFullScreen
    await changePlacement(this.#cdp, this.targetId, placement)
    await this.#look()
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
    this.#mayLeave = true
    if (this.isCrashed) await this.#call('Page.navigate', { url: this.url })
    else await this.#call('Page.reload')
  }

  destroy(): void {
    this.#mayLeave = true
    this.#cdp.post('Target.closeTarget', { targetId: this.targetId })
  }

  async replaceClickedWord(text: string): Promise<void> {
    await this.#tellPage('replace-word', text)
  }

  recheckSpelling(): void {
    void this.#tellPage('recheck-words')
  }

  /** Answers the chosen index, or undefined when the page can't show the question. */
  async ask(question: Question): Promise<number | undefined> {
    if (!this.link) return
    const answer = this.#questions.ask(question)
    this.#applyEnabled()
    const index = await answer
    this.#applyEnabled()
    return index
  }

  /** The browser has closed the window. */
  closed(): void {
    this.isDestroyed = true
    this.#pageGone()
    this.#cdp.forget(this.sessionId)
    this.emit('closed')
  }

  #call<Result = unknown>(method: string, params?: Params): Promise<Result> {
    return this.#cdp.send(method, params, this.sessionId)
  }

  #post(method: string, params?: Params): void {
    this.#cdp.post(method, params, this.sessionId)
  }

  async #tellPage(name: string, ...args: unknown[]): Promise<void> {
    await this.link?.send('shell', 0, name, args)
  }

  /** A question over a disabled page can still be answered; it keeps all else from being reached. */
  #applyEnabled(): void {
    this.#post('Input.setIgnoreInputEvents', { ignore: !this.isEnabled && !this.#questions.areOpen })
  }

  #listen(): void {
    const on = <Event>(method: string, listener: (event: Event) => void) =>
      this.#cdp.on<Event>(method, listener, this.sessionId)
    const onFrame = (method: string, listener: () => void) =>
      on<{ frameId: string }>(method, ({ frameId }) => frameId === this.targetId && listener())

    on<ContextCreated>('Runtime.executionContextCreated', ({ context }) => {
      if (!context.auxData.isDefault || context.auxData.frameId !== this.targetId) return
      this.#pageGone()
      this.#mayLeave = false
      if (context.origin === this.#options.origin) this.#context = context.id
    })
    on<ConsoleCalled>('Runtime.consoleAPICalled', ({ type, executionContextId, args, stackTrace }) => {
      if (executionContextId !== this.#context) return
      const [receiver] = args
      if (type === 'debug' && !this.link && receiver?.type === 'function') return this.#connect(receiver.objectId)
      if (type === 'error') this.emit('fault', describeConsoleError(args, stackTrace, this.#options.origin))
      this.#letGo(...args)
    })
    on<ExceptionThrown>('Runtime.exceptionThrown', (thrown) => {
      if (thrown.exceptionDetails.executionContextId === this.#context)
        this.emit('fault', describeException(thrown, this.#options.origin))
      this.#letGo(thrown.exceptionDetails.exception)
    })
    on<BindingCalled>('Runtime.bindingCalled', ({ name, executionContextId, payload }) => {
      if (name === BINDING && executionContextId === this.#context && this.link) this.#take(this.link, payload)
    })

    onFrame('Page.frameStartedLoading', () => {
      this.isLoading = true
    })
    // Also comes after a navigation that was refused.
    onFrame('Page.frameStoppedLoading', () => {
      this.isLoading = false
    })
    on('Page.loadEventFired', () => {
      this.isLoading = false
      this.emit('loaded')
    })
    on<FrameNavigated>('Page.frameNavigated', ({ frame }) => {
      if (frame.id === this.targetId) this.url = frame.url + (frame.urlFragment ?? '')
    })
    on<{ frameId: string; url: string }>('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.targetId) this.url = url
    })

    on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      this.#post('Page.handleJavaScriptDialog', { accept: this.#mayLeave })
      // Not a close but the browser's own "Reload", from the menu of a title bar. The page stays, with its last words.
      if (this.isLoading) return
      if (!this.#mayLeave) this.#askToClose()
    })
    on('Inspector.targetCrashed', () => {
      this.isCrashed = true
      this.isLoading = false
      this.#pageGone()
      this.emit('crashed')
    })
    // Only what slipped past the prelude.
    on<{ url: string }>('Page.windowOpen', ({ url }) => this.emit('open-blocked', url))
  }

  /** The page would hold for ever whatever it has logged. */
  #letGo(...logged: (RemoteValue | undefined)[]): void {
    for (const value of logged) if (value?.objectId) this.#post('Runtime.releaseObject', { objectId: value.objectId })
  }

  #askToClose(): void {
    let prevented = false
    const preventDefault = () => {
      prevented = true
    }
    this.emit('close', { preventDefault })
    if (!prevented) this.destroy()
  }

  #connect(received: string): void {
    let receiver = received
    const callReceiver = <Result>(functionDeclaration: string, more: Params) =>
      this.#call<Result>('Runtime.callFunctionOn', { objectId: receiver, functionDeclaration, ...more })
    const write = (text: string) =>
      callReceiver('function (text) { this(text) }', { arguments: [{ value: text }], silent: true }).then(
        () => {},
        () => {}, // the page has gone meanwhile
      )
    this.link = new PageLink(write, this.#options.origin + LENT_BYTES)
    // To go back to a dead page would be to leave this one, and leaving looks like closing.
    if (this.isCrashed) this.#post('Page.resetNavigationHistory')
    this.isCrashed = false

    // The handle belongs to the console, which the page may clear: keep the function in a group of our own.
    callReceiver<{ result: { objectId: string } }>('function () { return this }', { objectGroup: 'shell' }).then(
      ({ result }) => {
        receiver = result.objectId
      },
      () => {},
    )
    // Without a user's gesture the browser closes a window without asking its page.
    this.#post('Runtime.evaluate', { expression: '0', userGesture: true })
  }

  #pageGone(): void {
    this.link = undefined
    this.#context = undefined
    this.#questions.pageGone()
  }

  #take(link: PageLink, text: string): void {
    let message: Message | undefined
    try {
      message = link.read(text)
    } catch {
      return // no text of ours: a page must not be able to end this process
    }
    if (!message) return
    const [kind, id, channel, args] = message
    if (kind === 'shell') this.#takeShellMessage(channel, args)
    else if (kind === 'send') this.#options.message(this, channel, args)
    else if (kind === 'request') void this.#answer(link, id, channel, args)
  }

  async #answer(link: PageLink, id: number, channel: string, args: unknown[]): Promise<void> {
    try {
      void link.send('result', id, '', [await this.#options.answer(this, channel, args)])
    } catch (error) {
      void link.send('error', id, '', [error instanceof Error ? error.message : String(error)])
    }
  }

  #takeShellMessage(name: string, [first, second, third]: unknown[]): void {
    if (name === 'state') {
      this.#isFocused = first === true
      this.#lookSoon()
    } else if (name === 'quit' || name === 'reload') this.emit(name)
    else if (name === 'open-blocked' || name === 'navigation-blocked') this.emit(name, String(first))
    else if (name === 'shown') this.#questions.shown(Number(first))
    else if (name === 'chosen') this.#questions.chosen(Number(first), Number(second))
    else if (name === 'check-words' && Array.isArray(first)) void this.#checkWords(first.map(String))
    else if (name === 'word') void this.#wordClicked(String(first), Number(second), Number(third))
  }

  async #misspelled(words: string[]): Promise<string[]> {
    try {
      return (await this.#options.checkWords?.(words)) ?? []
    } catch {
      return [] // without a dictionary nothing is wrong
    }
  }

  async #checkWords(words: string[]): Promise<void> {
    await this.#tellPage('words-checked', await this.#misspelled(words))
  }

  async #wordClicked(word: string, x: number, y: number): Promise<void> {
    if ((await this.#misspelled([word])).length > 0) this.emit('misspelled-word', { word, x, y })
  }

  /** The browser sends no notices about its windows: the page says when something may have changed. */
  async #look(): Promise<void> {
    const placement = await readPlacement(this.#cdp, this.targetId)
    const isRestored = this.isMinimized && placement !== 'minimized'
    this.isMinimized = placement === 'minimized'
    const state: WindowState = {
      isMaximized: placement === 'maximized',
      isFullScreen: placement === 'fullscreen',
      isFocused: this.#isFocused,
    }
    const isNew = Object.entries(state).some(([name, value]) => this.state[name as keyof WindowState] !== value)
    this.state = state
    if (isNew) this.emit('state', state)
    if (!isRestored) return
    this.#post('Page.bringToFront') // else the page would not get the keyboard back
    const returns = this.#wasFullScreen && placement === 'normal'
    this.#wasFullScreen = false
    if (returns) await this.setState('fullscreen')
  }

  #lookSoon(): void {
    this.#look().catch(() => {}) // the window has closed
  }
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
