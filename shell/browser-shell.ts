import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  askRunningBrowser,
  browserArguments,
  findBrowser,
  OLDEST_BROWSER,
  prepareProfile,
  startBrowser,
} from './browser.ts'
import { BrowserGone, Cdp } from './cdp.ts'
import { drawnDialogs } from './dialogs.ts'
import { servePages } from './serving.ts'
import type { Dialogs, Shell, ShellEvents, ShellOptions, ShellWindow } from './shell.ts'
import { AppWindow, BINDING } from './window.ts'

const START_MS = 5000
const WINDOW_MS = 15_000
const EXIT_MS = 5000

interface Browser {
  path: string
  process: ChildProcess
  cdp: Cdp
}

interface AwaitedWindow {
  fullscreen: boolean
  opened(window: AppWindow): void
  failed(error: Error): void
}

interface AttachedTarget {
  sessionId: string
  targetInfo: { targetId: string; type: string; url: string; openerId?: string }
}

export class BrowserShell extends EventEmitter<ShellEvents> implements Shell {
  readonly windows = new Set<AppWindow>()
  readonly dialogs: Dialogs
  browserVersion: string | null = null
  readonly #options: ShellOptions
  readonly #awaited = new Set<AwaitedWindow>()
  #browser: Promise<Browser> | undefined
  /** Between a start and the end or the wish for it. */
  #isOpen = false

  constructor(options: ShellOptions) {
    super()
    this.#options = options
    this.dialogs = { ...drawnDialogs(options.name, (box) => options.onUnshownBox?.(box)), ...options.dialogs }
  }

  get focusedWindow(): ShellWindow | null {
    return [...this.windows].find((window) => window.state.isFocused) ?? null
  }

  async start(): Promise<void> {
    await this.#running()
  }

  async createWindow(route: string, { fullscreen = false } = {}): Promise<ShellWindow> {
    const { cdp, path } = await this.#running()
    const { origin, size } = this.#options
    return new Promise((resolve, reject) => {
      const settle = () => {
        clearTimeout(timer)
        this.#awaited.delete(awaited)
      }
      const awaited: AwaitedWindow = {
        fullscreen,
        opened(window) {
          settle()
          resolve(window)
        },
        failed(error) {
          settle()
          starter?.kill() // with nothing to hand over to, it would open a browser of its own
          reject(error)
        },
      }
      let starter: ChildProcess | undefined
      const timer = setTimeout(() => awaited.failed(new Error('The browser opened no window')), WINDOW_MS)
      this.#awaited.add(awaited)

      // A headless browser, as in tests, takes no orders from a second start.
      if (this.#isHeadless) {
        cdp.post('Target.createTarget', { url: origin + route, newWindow: true, ...size })
      } else {
        starter = askRunningBrowser(path, [...this.#arguments(), `--app=${origin}${route}`])
        starter.on('error', awaited.failed)
      }
    })
  }

  recheckSpelling(): void {
    for (const window of this.windows) window.recheckSpelling()
  }

  async exit(): Promise<void> {
    const browser = await this.#browser?.catch(() => undefined)
    if (!browser) return
    this.#isOpen = false
    const ended = new Promise((resolve) => browser.process.once('exit', resolve))
    browser.cdp.post('Browser.close')
    const timer = setTimeout(() => browser.process.kill('SIGKILL'), EXIT_MS)
    await ended
    clearTimeout(timer)
  }

  #running(): Promise<Browser> {
    this.#browser ??= this.#launch().catch((error) => {
      this.#browser = undefined
      throw error
    })
    return this.#browser
  }

  get #isHeadless(): boolean {
    return this.#options.browserArgs?.some((argument) => argument.startsWith('--headless')) ?? false
  }

  #arguments(): string[] {
    const { userDataDir, name, size, browserArgs = [] } = this.#options
    return [...browserArguments(userDataDir, name, size), ...browserArgs]
  }

  async #launch(): Promise<Browser> {
    if (process.platform === 'linux' && !this.#isHeadless && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
      throw new Error('There is no display to open a window on.')
    }
    const path = findBrowser()
    prepareProfile(this.#options.userDataDir)
    const args = [...this.#arguments(), '--remote-debugging-pipe', '--no-startup-window']
    for (const end = Date.now() + START_MS; ; await sleep(200)) {
      const process = startBrowser(path, args, this.#options.userDataDir)
      const cdp = new Cdp(process.stdio[3] as Writable, process.stdio[4] as Readable)
      const failure = new Promise<never>((_, reject) => process.once('error', reject))
      try {
        const { product } = await Promise.race([cdp.send<{ product: string }>('Browser.getVersion'), failure])
        this.browserVersion = product
        await this.#setUp(cdp, product)
        if (process.exitCode !== null || process.signalCode !== null) throw new BrowserGone('Start')
        process.once('exit', (code, signal) => this.#ended({ code, signal }))
        this.#isOpen = true
        return { path, process, cdp }
      } catch (error) {
        process.kill()
        // The browser of a main process that was killed a moment ago takes over this start, and ends soon.
        const mayPass = error instanceof BrowserGone && Date.now() < end
        if (!mayPass) throw new Error(`The browser ${path} can't show the windows`, { cause: error })
      }
    }
  }

  async #setUp(cdp: Cdp, product: string): Promise<void> {
    const version = Number(product.match(/\/(\d+)/)?.[1])
    if (version < OLDEST_BROWSER) throw new Error(`Version ${OLDEST_BROWSER} or later is needed, not ${version}`)

    cdp.on<AttachedTarget>('Target.attachedToTarget', (target) => void this.#attached(cdp, target))
    cdp.on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => {
      for (const window of this.windows) if (window.sessionId === sessionId) this.#closed(window)
    })
    await Promise.all([
      servePages(cdp, this.#options, this.windows),
      cdp.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      this.#grantPermissions(cdp),
      cdp.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ])
  }

  /** Grants the listed permissions and denies all others. Names differ between versions, and an unknown one spoils the list. */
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

  async #attached(cdp: Cdp, { sessionId, targetInfo }: AttachedTarget): Promise<void> {
    const { targetId, type, url, openerId } = targetInfo
    const isPage = type === 'page' && !url.startsWith('devtools://')
    const [awaited] = this.#awaited
    if (isPage && awaited && !openerId && url.startsWith(`${this.#options.origin}/`)) {
      this.#awaited.delete(awaited)
      const window = new AppWindow(cdp, targetId, sessionId, this.#options)
      this.windows.add(window)
      try {
        await window.prepare(this.#pageScript(), awaited.fullscreen)
      } catch (error) {
        awaited.failed(error as Error)
        return
      }
      awaited.opened(window)
      // First the caller gets to listen to the window.
      setImmediate(() => cdp.post('Runtime.runIfWaitingForDebugger', {}, sessionId))
      return
    }
    // Even a window that is about to be closed must go on, or the page that opened it hangs.
    cdp.post('Runtime.runIfWaitingForDebugger', {}, sessionId)
    const isDevTools = url.startsWith('devtools://')
    if (isPage || (isDevTools && !this.#options.dev)) cdp.post('Target.closeTarget', { targetId })
  }

  #pageScript(): string {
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

  #closed(window: AppWindow): void {
    this.windows.delete(window)
    window.closed()
    if (this.windows.size === 0 && this.#isOpen) this.emit('window-all-closed')
  }

  #ended(how: ShellEvents['browser-exit'][0]): void {
    const isUnexpected = this.#isOpen
    this.#isOpen = false
    this.#browser = undefined
    for (const { failed } of this.#awaited) failed(new Error('The browser has ended'))
    for (const window of this.windows) this.#closed(window)
    if (isUnexpected) this.emit('browser-exit', how)
  }
}
