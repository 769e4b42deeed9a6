/**
 * The built application in a real browser, with the local services beside it and a home folder that no one else uses:
 *
 *     const orvale = useApplication()
 *
 *     test('…', async () => {
 *       await orvale.page.getByRole('button', { name: 'Sign in' }).click()
 *       await orvale.restart()
 *       …
 *
 * Each test goes on where the one before it ended, and fails when the page had an error. What runs is the last build, so
 * build before (`npm run build`).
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
const START_PATIENCE_MS = 30_000

/** They serve one home folder. A second application shares those of the first, which is the last to end. */
let sharedServices: Services | null = null

export function useApplication(): Application {
  const application = new Application()
  beforeAll(() => application.start())
  // The terminal shows their whole text.
  afterEach(() => expect(application.takePageErrors()).toEqual([]))
  afterAll(async () => {
    await application.quit()
    const lastErrors = application.takePageErrors()
    await application.end()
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
  #readRecords = 0

  /** The window's page; another one after each start. */
  get page(): Page {
    if (!this.#page) throw new Error('The application is not running')
    return this.#page
  }

  /** Of the main process, which started all others. */
  get processId(): number {
    if (!this.#program?.pid) throw new Error('The application is not running')
    return this.#program.pid
  }

  async start(): Promise<void> {
    sharedServices ??= this.#services = await startServices(this.home)
    this.#port = await freePort()
    this.#program = this.#spawn()
    await this.findWindow()
  }

  #spawn(...args: string[]): ChildProcess {
    return spawn(process.execPath, ['dist/node/main/index.js', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: {
        ...environment(this.home),
        ORVALE_USE_BUILT_RENDERER: '1',
        ORVALE_LOCAL_SUPABASE_KEY: sharedServices?.publishableKey,
        ORVALE_BROWSER_ARGS: `--headless --screen-info={1200x800} --remote-debugging-port=${this.#port}`,
      },
    })
  }

  /** Also after the browser died and the program has opened another window. */
  async findWindow(): Promise<void> {
    const address = `http://127.0.0.1:${this.#port}`
    // Playwright holds every page that opens while it is there, which can hold up the program's own line to it for ever.
    await patiently(async () => {
      const targets = (await (await fetch(`${address}/json/list`)).json()) as { url: string }[]
      if (!targets.some(({ url }) => url.startsWith(PAGE_ORIGIN))) throw new Error('The window did not open')
    })
    this.#browser = await chromium.connectOverCDP(address)
    this.#page = await patiently(() => this.#findPage())
  }

  /** The page's process dies, and the program brings the page back. */
  async crashPage(): Promise<void> {
    const line = await this.page.context().newCDPSession(this.page)
    await line.send('Inspector.enable')
    const isBack = new Promise<void>((resolve) => line.once('Inspector.targetReloadedAfterCrash', () => resolve()))
    line.send('Page.crash').catch(() => {})
    await isBack // Playwright would wait for a dead page for ever
    await this.findWindow()
  }

  readLog(): string {
    return readFileSync(join(this.home, '.config/orvale-window-local-dev/logs/main.dev.log'), 'utf8')
  }

  /** The errors that the program has logged of its page since the last call. A test that provokes some takes them itself. */
  takePageErrors(): string[] {
    const records = this.readLog().split('\n')
    const errors = records.slice(this.#readRecords).filter((record) => record.includes('Error in the page'))
    this.#readRecords = records.length
    return errors
  }

  /** Starts the program once more beside itself, and answers how that ended. */
  async startAgain(...args: string[]): Promise<number | null> {
    const [code] = await once(this.#spawn(...args), 'exit')
    return code
  }

  #findPage(): Page {
    const pages = this.#browser?.contexts().flatMap((context) => context.pages()) ?? []
    const page = pages.find((candidate) => candidate.url().startsWith(PAGE_ORIGIN))
    if (!page) throw new Error('The window did not open')
    // Without a listener Playwright itself answers the question of a closing page, and lets it go.
    page.on('dialog', () => {})
    return page
  }

  /** Lets the program save and end by itself. While it analyses a day or writes a chapter it would ask back. */
  async quit(): Promise<void> {
    const patienceEnds = Date.now() + START_PATIENCE_MS
    for (let calm = 0; calm < 2 && Date.now() < patienceEnds; ) {
      const isWorking = await this.#page?.evaluate<boolean>(IS_WORKING).catch(() => false)
      calm = isWorking ? 0 : calm + 1
      await sleep(200) // a chapter is begun a moment after the last analysis
    }
    return this.#stop('SIGTERM')
  }

  /** Ends the program as a power cut would. */
  kill(): Promise<void> {
    return this.#stop('SIGKILL')
  }

  async #stop(signal: NodeJS.Signals): Promise<void> {
    const program = this.#program
    this.#program = null
    this.#page = null
    if (program && program.exitCode === null && program.signalCode === null) {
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

  async end(): Promise<void> {
    try {
      await this.kill() // asked to quit, it would ask back while it works on the journal
      if (this.#services) sharedServices = null
      await this.#services?.stop()
    } finally {
      // The browser may still write there as it ends. `rmSync` would not remove that when it tries again.
      await rm(this.home, { recursive: true, force: true, maxRetries: 10 })
    }
  }
}

const IS_WORKING = `Promise.all([analysis.getActivityStatus(), synthesis.getQueueState()])
  .then(([{ isAnalyzing }, { kind }]) => isAnalyzing || kind === 'running')`

interface Services {
  publishableKey: string
  stop(): Promise<void>
}

async function startServices(home: string): Promise<Services> {
  const child = fork('dist/node/dev/services.js', {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    env: { ...environment(home), ORVALE_AI_TRACE: '1' },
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

const environment = (home: string) => ({ ...process.env, HOME: home, USERPROFILE: home, ORVALE_DEVELOPMENT: '1' })

/** Another start may share the local services, so addresses must be new each time. */
export const newEmail = () => `ada-${randomUUID().slice(0, 8)}@example.com`

/** Turns a switch of the local backend, such as `{ unreachable: true }`. */
export async function turnBackendSwitch(changes: object): Promise<void> {
  await fetch(`${BACKEND}/dev/switches`, { method: 'PATCH', body: JSON.stringify(changes) })
}

/** Everything that the local AI service has been asked. */
export async function readAiRequests(): Promise<{ kind: string; body: unknown }[]> {
  return (await (await fetch(`${AI_SERVICE}/dev/requests`)).json()) as { kind: string; body: unknown }[]
}

/** Makes the local AI service answer otherwise than it should, as `dev/ai-proxy/disturbances.ts` says. */
export async function disturbAiService(disturbance: object): Promise<void> {
  const headers = { 'content-type': 'application/json' }
  await fetch(`${AI_SERVICE}/dev/disturbances`, { method: 'POST', headers, body: JSON.stringify(disturbance) })
}

/** Repeats an attempt until it succeeds; its last failure counts when it never does. */
async function patiently<Result>(attempt: () => Result | Promise<Result>): Promise<Result> {
  const end = Date.now() + START_PATIENCE_MS
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      if (Date.now() > end) throw error
      await sleep(50)
    }
  }
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as { port: number }
  server.close()
  await once(server, 'close')
  return port
}
