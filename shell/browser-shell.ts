import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  findBrowser,
  getBrowserArguments,
  MIN_BROWSER_VERSION,
  openWindowInRunningBrowser,
  prepareProfile,
  startBrowser,
} from './browser.ts'
import { BrowserClosedError, Cdp } from './cdp.ts'
import { createDialogs } from './dialogs.ts'
import { interceptRequests } from './page-requests.ts'
import type { Dialogs, Shell, ShellEvents, ShellOptions, ShellWindow } from './shell.ts'
import { AppWindow, BINDING } from './window.ts'

const START_TIMEOUT_MS = 5000
const WINDOW_TIMEOUT_MS = 15_000
const EXIT_TIMEOUT_MS = 5000

interface Browser {
  path: string
  process: ChildProcess
  cdp: Cdp
}

interface PendingWindow {
  fullscreen: boolean
  succeed(window: AppWindow): void
  fail(error: Error): void
}

interface AttachedTarget {
  sessionId: string
  targetInfo: { targetId: string; type: string; url: string; openerId?: string }
}

/** Shows the application's windows in the installed browser, which runs as a child process. */
export class BrowserShell extends EventEmitter<ShellEvents> implements Shell {
  readonly windows = new Set<AppWindow>()
  readonly dialogs: Dialogs
  browserVersion: string | null = null
  readonly #options: ShellOptions
  readonly #pendingWindows = new Set<PendingWindow>()
  #browser: Promise<Browser> | undefined
  /**
   * Whether the browser is running. `exit` sets this to false before it closes the browser, so that the end of the
   * browser isn't reported as unexpected.
   */
  #isRunning = false

  constructor(options: ShellOptions) {
    super()
    this.#options = options
    this.dialogs = { ...createDialogs(options.name, (box) => options.onMessageBoxNotShown?.(box)), ...options.dialogs }
  }

  get focusedWindow(): ShellWindow | null {
    return [...this.windows].find((window) => window.state.isFocused) ?? null
  }

  async start(): Promise<void> {
    await this.#ensureBrowser()
  }

  async createWindow(route: string, { fullscreen = false } = {}): Promise<ShellWindow> {
    const { cdp, path } = await this.#ensureBrowser()
    const { origin, size } = this.#options
    return new Promise((resolve, reject) => {
      const settle = () => {
        clearTimeout(timer)
        this.#pendingWindows.delete(pending)
      }
      const pending: PendingWindow = {
        fullscreen,
        succeed(window) {
          settle()
          resolve(window)
        },
        fail(error) {
          settle()
          secondProcess?.kill() // if our browser has ended, this process would open one of its own
          reject(error)
        },
      }
      let secondProcess: ChildProcess | undefined
      const timer = setTimeout(() => pending.fail(new Error('The browser opened no window')), WINDOW_TIMEOUT_MS)
      this.#pendingWindows.add(pending)

      // A headless browser, as in tests, doesn't open windows that a second process asks for.
      if (this.#isHeadless) {
        cdp.post('Target.createTarget', { url: origin + route, newWindow: true, ...size })
      } else {
        secondProcess = openWindowInRunningBrowser(path, [...this.#browserArguments(), `--app=${origin}${route}`])
        secondProcess.on('error', pending.fail)
      }
    })
  }

  recheckSpelling(): void {
    for (const window of this.windows) window.recheckSpelling()
  }

  async exit(): Promise<void> {
    const browser = await this.#browser?.catch(() => undefined)
    if (!browser) return
    this.#isRunning = false
    const ended = new Promise((resolve) => browser.process.once('exit', resolve))
    browser.cdp.post('Browser.close')
    const timer = setTimeout(() => browser.process.kill('SIGKILL'), EXIT_TIMEOUT_MS)
    await ended
    clearTimeout(timer)
  }

  #ensureBrowser(): Promise<Browser> {
    this.#browser ??= this.#launch().catch((error) => {
      this.#browser = undefined
      throw error
    })
    return this.#browser
  }

  get #isHeadless(): boolean {
    return this.#options.browserArgs?.some((argument) => argument.startsWith('--headless')) ?? false
  }

  #browserArguments(): string[] {
    const { userDataDir, name, size, browserArgs = [] } = this.#options
    return [...getBrowserArguments(userDataDir, name, size), ...browserArgs]
  }

  async #launch(): Promise<Browser> {
    const hasDisplay = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY
    if (!hasDisplay && !this.#isHeadless) throw new Error('There is no display to open a window on.')
    const path = findBrowser()
    prepareProfile(this.#options.userDataDir)
    for (const deadline = Date.now() + START_TIMEOUT_MS; ; await sleep(200)) {
      try {
        return await this.#startAndConnect(path)
      } catch (error) {
        // If an earlier main process was killed a moment ago, its browser is still running. Our new browser then hands
        // over to that one and exits. Try again until the old browser has ended.
        const canRetry = error instanceof BrowserClosedError && Date.now() < deadline
        if (!canRetry) throw new Error(`The browser ${path} can't show the windows`, { cause: error })
      }
    }
  }

  async #startAndConnect(path: string): Promise<Browser> {
    const args = [...this.#browserArguments(), '--remote-debugging-pipe', '--no-startup-window']
    const process = startBrowser(path, args, this.#options.userDataDir)
    const cdp = new Cdp(process.stdio[3] as Writable, process.stdio[4] as Readable)
    const spawnError = new Promise<never>((_, reject) => process.once('error', reject))
    try {
      const { product } = await Promise.race([cdp.send<{ product: string }>('Browser.getVersion'), spawnError])
      this.browserVersion = product
      await this.#setUpBrowser(cdp, product)
      const hasExited = process.exitCode !== null || process.signalCode !== null
      if (hasExited) throw new BrowserClosedError('Start')
    } catch (error) {
      process.kill()
      throw error
    }
    process.once('exit', (code, signal) => this.#handleBrowserExit({ code, signal }))
    this.#isRunning = true
    return { path, process, cdp }
  }

  async #setUpBrowser(cdp: Cdp, product: string): Promise<void> {
    const version = Number(product.match(/\/(\d+)/)?.[1])
    if (version < MIN_BROWSER_VERSION)
      throw new Error(`Version ${MIN_BROWSER_VERSION} or later is needed, not ${version}`)

    cdp.on<AttachedTarget>('Target.attachedToTarget', (target) => void this.#handleNewTarget(cdp, target))
    cdp.on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => {
      for (const window of this.windows) if (window.sessionId === sessionId) this.#handleWindowClosed(window)
    })
    await Promise.all([
      interceptRequests(cdp, this.#options, this.windows),
      cdp.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      this.#grantPermissions(cdp),
      cdp.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ])
  }

  /**
   * Grants the permissions of `options.permissions` and denies all others. The names differ between browser versions,
   * and a single unknown name makes the browser reject the whole list. So try each name on its own first.
   */
  async #grantPermissions(cdp: Cdp): Promise<void> {
    const grant = (permissions: string[]) =>
      cdp.send('Browser.grantPermissions', { origin: this.#options.origin, permissions })
    const known: string[] = []
    for (const name of this.#options.permissions) {
      const isKnown = await grant([name]).then(
        () => true,
        () => false,
      )
      if (isKnown) known.push(name)
    }
    await grant(known)
  }

  async #handleNewTarget(cdp: Cdp, { sessionId, targetInfo }: AttachedTarget): Promise<void> {
    const { targetId, type, url, openerId } = targetInfo
    const isDevTools = url.startsWith('devtools://')
    const isPage = type === 'page' && !isDevTools
    const isOwnWindow = isPage && !openerId && url.startsWith(`${this.#options.origin}/`)
    const [pendingWindow] = this.#pendingWindows
    if (pendingWindow && isOwnWindow) {
      this.#pendingWindows.delete(pendingWindow)
      await this.#openWindow(pendingWindow, new AppWindow(cdp, targetId, sessionId, this.#options), cdp)
      return
    }
    // The browser pauses every new target, such as a window, until we resume it. Resume even a window that is closed
    // below. Otherwise the page that opened it would hang.
    cdp.post('Runtime.runIfWaitingForDebugger', {}, sessionId)
    const isUnwanted = isDevTools ? !this.#options.dev : isPage
    if (isUnwanted) cdp.post('Target.closeTarget', { targetId })
  }

  async #openWindow(pendingWindow: PendingWindow, window: AppWindow, cdp: Cdp): Promise<void> {
    this.windows.add(window)
    try {
      await window.prepare(this.#createPageScript(), pendingWindow.fullscreen)
    } catch (error) {
      window.destroy()
      pendingWindow.fail(error as Error)
      return
    }
    pendingWindow.succeed(window)
    // Start the page only after the caller of `createWindow` has added its listeners to the window.
    setImmediate(() => cdp.post('Runtime.runIfWaitingForDebugger', {}, window.sessionId))
  }

  /** Returns the script that runs in each page: first the shell's script, then the application's script. */
  #createPageScript(): string {
    const { origin, dev, prelude, bridge, checkWords } = this.#options
    const settings = JSON.stringify({ binding: BINDING, origin, dev, checksWords: checkWords !== undefined })
    return `(() => {
const shellPage = ${settings};
${prelude}
const { ipc, expose } = shellPage;
if (ipc) {
${bridge}
}
})()`
  }

  #handleWindowClosed(window: AppWindow): void {
    this.windows.delete(window)
    window.handleClosed()
    if (this.windows.size === 0 && this.#isRunning) this.emit('window-all-closed')
  }

  #handleBrowserExit(exit: ShellEvents['browser-exit'][0]): void {
    const isUnexpected = this.#isRunning
    this.#isRunning = false
    this.#browser = undefined
    for (const { fail } of this.#pendingWindows) fail(new Error('The browser has ended'))
    for (const window of this.windows) this.#handleWindowClosed(window)
    if (isUnexpected) this.emit('browser-exit', exit)
  }
}
