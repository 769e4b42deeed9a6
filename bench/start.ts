import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import { PAGE_ORIGIN } from '#shared/page-origin.ts'
import { type Measurement, medianOfRuns } from './measurement.ts'

/**
 * Measures how long `./orvale start` takes. The very first start isn't measured, because it creates the local backend.
 */
export async function measureProgramStart(): Promise<Measurement[]> {
  const home = mkdtempSync(join(tmpdir(), 'orvale-start-'))
  try {
    await measureOneStart(home)
    const ms = await medianOfRuns(5, () => measureOneStart(home))
    return [{ what: './orvale start to the first screen', ms, budget: 1500 }]
  } finally {
    await rm(home, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** Returns the time from the start of the program until the page shows something. */
async function measureOneStart(home: string): Promise<number> {
  const portFile = join(home, '.config/orvale-window-local-dev/browser/DevToolsActivePort')
  rmSync(portFile, { force: true })
  const startedAt = Date.now()
  const application = spawn('./orvale', ['start'], {
    env: { ...process.env, HOME: home, ORVALE_BROWSER_ARGS: '--headless --remote-debugging-port=0' },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  const exited = new Promise((resolve) => application.on('exit', resolve))
  while (!existsSync(portFile)) {
    if (application.exitCode !== null) throw new Error('The application did not start')
    await sleep(20)
  }
  const [port] = readFileSync(portFile, 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  try {
    const page = await waitForPage(browser)
    page.on('dialog', () => {})
    return (await getFirstPaintTime(page)) - startedAt
  } finally {
    await browser.close()
    application.kill()
    await exited
  }
}

async function waitForPage(browser: Browser): Promise<Page> {
  for (;;) {
    const pages = browser.contexts().flatMap((context) => context.pages())
    const page = pages.find((candidate) => candidate.url().startsWith(PAGE_ORIGIN))
    if (page) return page
    await sleep(10)
  }
}

/** Returns when the page first showed something, in milliseconds since 1970. */
function getFirstPaintTime(page: Page): Promise<number> {
  return page.evaluate<number>(`new Promise((resolve) => {
    new PerformanceObserver((list) => {
      const paint = list.getEntriesByName('first-contentful-paint')[0]
      if (paint) resolve(performance.timeOrigin + paint.startTime)
    }).observe({ type: 'paint', buffered: true })
  })`)
}
