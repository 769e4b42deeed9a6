import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { startWithTenYearJournal } from '#dev/journal/start-with-ten-years.ts'
import { Application } from '#e2e/application.ts'
import { PASSWORD } from '#e2e/new-journal.ts'
import { type Measurement, median } from './measurement.ts'

const IDLE_SECONDS = 20

/** Measures the whole program with the ten-year journal. Needs a build (`npm run build`) and Linux. */
export async function measure(): Promise<Measurement[]> {
  const orvale = new Application()
  try {
    await startWithTenYearJournal(orvale)
    // Don't measure the first unlock, which also updates what older versions of the program have written.
    await measureUnlock(orvale.page)
    const unlockTimes: number[] = []
    const derivationTimes: number[] = []
    for (let run = 0; run < 5; run++) {
      await restart(orvale)
      derivationTimes.push(await measureWrongPassword(orvale.page))
      unlockTimes.push(await measureUnlock(orvale.page))
    }
    const derivationTime = median(derivationTimes)
    const idleTimeUnlocked = await measureIdleTime(orvale.processId)
    const memory = Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${orvale.processId}/status`, 'utf8'))?.[1]) / 1024

    await restart(orvale)
    await orvale.page.getByRole('button', { name: 'Unlock journal' }).waitFor()
    const idleTimeLocked = await measureIdleTime(orvale.processId)
    return [
      {
        what: 'unlock the journal with the password',
        ms: median(unlockTimes),
        budget: derivationTime + 100,
        baseline: derivationTime,
      },
      { what: 'memory of the main process', megabytes: memory, budget: 200 },
      { what: 'processor time per second, idle and unlocked', ms: idleTimeUnlocked, budget: 10 },
      { what: 'processor time per second, idle and locked', ms: idleTimeLocked, budget: 30 },
    ]
  } finally {
    await orvale.end()
  }
}

/** Kills the program and starts it again. Quitting could show a dialog if a chapter is being written. */
async function restart(orvale: Application): Promise<void> {
  await orvale.kill()
  await orvale.start()
}

/**
 * Measures how long a wrong password takes. The program only derives a key from it, so this is the minimum for
 * unlocking.
 */
async function measureWrongPassword(page: Page): Promise<number> {
  await page.waitForTimeout(1000) // until the program has started completely
  return page.evaluate<number>(`(async () => {
    const start = performance.now()
    await appCrypto.unlock({ password: 'a wrong one' })
    return performance.now() - start
  })()`)
}

/** Measures the time from the click on "Unlock journal" until the first page is shown. */
async function measureUnlock(page: Page): Promise<number> {
  await page.getByLabel('Encryption password', { exact: true }).fill(PASSWORD)
  return page.evaluate<number>(`(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const button = (words) => [...document.querySelectorAll('button')].find((one) => words.test(one.textContent))
    const start = performance.now()
    button(/^Unlock journal$/).click()
    while (!button(/^(Open journal|Continue today's entry)$/)) await frame()
    return performance.now() - start
  })()`)
}

/** Returns the processor time that the idle program and its child processes use per second, in milliseconds. */
async function measureIdleTime(processId: number): Promise<number> {
  await sleep(5000)
  const timeBefore = readProcessorTime(processId)
  await sleep(IDLE_SECONDS * 1000)
  return (readProcessorTime(processId) - timeBefore) / IDLE_SECONDS
}

function readProcessorTime(processId: number): number {
  const processes = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap(readProcess)
  const sumTimes = (id: number): number =>
    processes
      .filter((process) => process.id === id || process.parent === id)
      .reduce((sum, process) => sum + (process.id === id ? process.ms : sumTimes(process.id)), 0)
  return sumTimes(processId)
}

function readProcess(id: string): { id: number; parent: number; ms: number }[] {
  try {
    const fields = readFileSync(`/proc/${id}/stat`, 'utf8').split(') ').at(-1)?.split(' ').map(Number) ?? []
    const { 1: parent = 0, 11: user = 0, 12: system = 0 } = fields
    return [{ id: Number(id), parent, ms: (user + system) * 10 }] // Linux counts in steps of 10 ms
  } catch {
    return [] // the process has ended in the meantime
  }
}
