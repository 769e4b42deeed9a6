/**
 * Runs the built application in a real browser, with its own local services and a temporary home folder:
 *
 *     const orvale = startApplicationForTests()
 *
 *     test('…', async () => {
 *       await orvale.page.getByRole('button', { name: 'Sign in' }).click()
 *       await orvale.restart()
 *       …
 *
 * Each test continues where the previous one has ended, and fails if the page had an error. Run `npm run build` first,
 * because the tests use the last build.
 */

import { type ChildProcess, fork, type Serializable, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect } from 'vitest'
import { PAGE_ORIGIN } from '#shared/page-origin.ts'

const BACKEND = 'http://127.0.0.1:54321'
const AI_SERVICE = 'http://127.0.0.1:8787'
const START_TIMEOUT_MS = 30_000

/**
 * The local services, which all running applications share, because their ports are fixed. The application that has
 * started them must end last.
 */
let sharedServices: Services | null = null

export function startApplicationForTests(): Application {
  const application = new Application()
  beforeAll(() => application.start())
  // If this fails, look for the complete error messages in the terminal. The program's log contains only the type and
  // the location of each error.
  afterEach(() => expect(application.takePageErrors()).toEqual([]))
  afterAll(async () => {
    await application.quit()
    const lastErrors = application.takePageErrors()
    await application.stopAndCleanUp()
    expect(lastErrors).toEqual([])
  })
  return application
}

export class Application {
  readonly home = mkdtempSync(join(tmpdir(), 'orvale-journey-'))
  #services: Services | null = null
  #program: ChildProcess | null = null
  #browser: Browser | null = null
  #port = 0
  #page: Page | null = null
  #checkedLogLines = 0

  /** The page in the window. Each start creates a new object, so don't keep it in a variable. */
  get page(): Page {
    if (!this.#page) throw new Error('The application is not running')
    return this.#page
  }

  /** The process id of the main process. */
  get processId(): number {
    if (!this.#program?.pid) throw new Error('The application is not running')
    return this.#program.pid
  }

  async start(): Promise<void> {
    sharedServices ??= this.#services = await startServices(this.home)
    this.#port = await findFreePort()
    this.#program = this.#spawnProgram()
    await this.connectToWindow()
  }

  #spawnProgram(...args: string[]): ChildProcess {
    return spawn(process.execPath, ['dist/node/main/index.js', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: {
        ...createEnv(this.home),
        ORVALE_USE_BUILT_RENDERER: '1',
        ORVALE_LOCAL_SUPABASE_KEY: sharedServices?.publishableKey,
        ORVALE_BROWSER_ARGS: `--headless --screen-info={1200x800} --remote-debugging-port=${this.#port}`,
      },
    })
  }

  /** Connects to the program's window. Call this again after the page, the browser or the window was replaced. */
  async connectToWindow(): Promise<void> {
    const devtoolsUrl = `http://127.0.0.1:${this.#port}`
    // Connect Playwright only when the window is open. While Playwright is connected, it pauses each page that opens,
    // and this can block the program's own connection to the browser forever.
    await retryUntilSuccess(async () => {
      const response = await fetch(`${devtoolsUrl}/json/list`)
      const openPages = (await response.json()) as { url: string }[]
      if (!openPages.some(({ url }) => url.startsWith(PAGE_ORIGIN))) throw new Error('The window did not open')
    })
    this.#browser = await chromium.connectOverCDP(devtoolsUrl)
    this.#page = await retryUntilSuccess(() => this.#findWindowPage())
  }

  /** Crashes the page, and waits until the program has reloaded it. */
  async crashPage(): Promise<void> {
    const devtools = await this.page.context().newCDPSession(this.page)
    await devtools.send('Inspector.enable')
    const reload = new Promise<void>((resolve) => devtools.once('Inspector.targetReloadedAfterCrash', () => resolve()))
    devtools.send('Page.crash').catch(() => {})
    await reload // Playwright's own functions would wait forever for the crashed page
    await this.connectToWindow()
  }

  readLog(): string {
    return readFileSync(join(this.home, '.config/orvale-window-local-dev/logs/main.dev.log'), 'utf8')
  }

  /**
   * Returns the page errors that the program has logged since the last call. After each test, there must be none left.
   * So a test that causes errors on purpose has to call this itself.
   */
  takePageErrors(): string[] {
    const logLines = this.readLog().split('\n')
    const errors = logLines.slice(this.#checkedLogLines).filter((line) => line.includes('Error in the page'))
    this.#checkedLogLines = logLines.length
    return errors
  }

  /** Starts the program a second time while it is running. Returns the exit code of the second process. */
  async startSecondInstance(...args: string[]): Promise<number | null> {
    const [code] = await once(this.#spawnProgram(...args), 'exit')
    return code
  }

  #findWindowPage(): Page {
    const pages = this.#browser?.contexts().flatMap((context) => context.pages()) ?? []
    const page = pages.find((candidate) => candidate.url().startsWith(PAGE_ORIGIN))
    if (!page) throw new Error('The window did not open')
    // This empty listener leaves dialogs open. Without it, Playwright would answer them itself, and a page with unsaved
    // changes would close without waiting for an answer.
    page.on('dialog', () => {})
    return page
  }

  /** Quits the program normally, so that it can save. */
  async quit(): Promise<void> {
    await this.#waitUntilIdle()
    return this.#stop('SIGTERM')
  }

  /**
   * Waits until no entry is being analysed and no chapter (the story of a month) is being written. Otherwise the
   * program would ask for a confirmation before it quits.
   */
  async #waitUntilIdle(): Promise<void> {
    const deadline = Date.now() + START_TIMEOUT_MS
    // Check twice, because the program may begin to write a chapter shortly after the last analysis has ended.
    let idleChecks = 0
    while (idleChecks < 2 && Date.now() < deadline) {
      const isWorking = await this.#page?.evaluate<boolean>(IS_WORKING_ON_JOURNAL).catch(() => false)
      idleChecks = isWorking ? 0 : idleChecks + 1
      await sleep(200)
    }
  }

  /** Ends the program at once, like a power cut. */
  kill(): Promise<void> {
    return this.#stop('SIGKILL')
  }

  async #stop(signal: NodeJS.Signals): Promise<void> {
    const program = this.#program
    this.#program = null
    this.#page = null
    const isRunning = program?.exitCode === null && program.signalCode === null
    if (isRunning) {
      const exit = once(program, 'exit')
      program.kill(signal)
      await exit
    }
    await this.#browser?.close()
  }

  async restart(): Promise<void> {
    await this.quit()
    await this.start()
  }

  async stopAndCleanUp(): Promise<void> {
    try {
      await this.kill() // quitting normally could open a confirmation dialog
      if (this.#services) sharedServices = null
      await this.#services?.stop()
    } finally {
      // The browser may still create files while it ends, so deleting the folder may need several attempts. Don't use
      // `rmSync`: its later attempts don't delete new files.
      await rm(this.home, { recursive: true, force: true, maxRetries: 10 })
    }
  }
}

const IS_WORKING_ON_JOURNAL = `Promise.all([analysis.getActivityStatus(), synthesis.getQueueState()])
  .then(([{ isAnalyzing }, { kind }]) => isAnalyzing || kind === 'running')`

interface Services {
  publishableKey: string
  stop(): Promise<void>
}

async function startServices(home: string): Promise<Services> {
  const child = fork('dist/node/dev/services.js', {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    env: { ...createEnv(home), ORVALE_AI_TRACE: '1' },
  })
  const exit = once(child, 'exit')
  const message = await Promise.race([once(child, 'message') as Promise<Serializable[]>, exit])
  const { publishableKey } = (message[0] ?? {}) as { publishableKey?: string }
  if (!publishableKey) throw new Error('The local services did not start')
  return {
    publishableKey,
    async stop() {
      if (child.connected) child.disconnect()
      await exit
    },
  }
}

const createEnv = (home: string) => ({ ...process.env, HOME: home, USERPROFILE: home, ORVALE_DEVELOPMENT: '1' })

/** Returns an unused email address. Tests may share a backend, and it accepts each address only once. */
export const newEmail = () => `ada-${randomUUID().slice(0, 8)}@example.com`

/** Makes the local backend simulate a problem, such as `{ unreachable: true }`. */
export async function setBackendSwitches(changes: object): Promise<void> {
  await fetch(`${BACKEND}/dev/switches`, { method: 'PATCH', body: JSON.stringify(changes) })
}

/** Returns all requests that the local AI service has received. */
export async function readAiRequests(): Promise<{ kind: string; body: unknown }[]> {
  const response = await fetch(`${AI_SERVICE}/dev/requests`)
  return (await response.json()) as { kind: string; body: unknown }[]
}

/**
 * Makes the local AI service respond late, wrongly or with an error. `dev/ai-proxy/disturbances.ts` lists the
 * possibilities.
 */
export async function disturbAiService(disturbance: object): Promise<void> {
  const headers = { 'content-type': 'application/json' }
  await fetch(`${AI_SERVICE}/dev/disturbances`, { method: 'POST', headers, body: JSON.stringify(disturbance) })
}

async function retryUntilSuccess<Result>(attempt: () => Result | Promise<Result>): Promise<Result> {
  const deadline = Date.now() + START_TIMEOUT_MS
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      if (Date.now() > deadline) throw error
      await sleep(50)
    }
  }
}

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as { port: number }
  server.close()
  await once(server, 'close')
  return port
}
