import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { startWithTenYearJournal } from '#dev/journal/start-with-ten-years.ts'
import { Application } from '#e2e/application.ts'
import { PASSWORD } from '#e2e/new-journal.ts'
import { type Measurement, median } from './measurement.ts'
import { readMemoryMegabytes, readTotalProcessorTime } from './processes.ts'

const IDLE_SECONDS = 20

/** Measures the whole program with the ten-year journal. Needs a build (`npm run build`) and Linux. */
export async function measureApplication(): Promise<Measurement[]> {
  const orvale = new Application()
  try {
    await startWithTenYearJournal(orvale)
    // Don't measure the first unlock. It takes longer, because it also updates data from older versions of the program.
    await measureUnlock(orvale.page)
    const unlockTimes: number[] = []
    const wrongPasswordTimes: number[] = []
    for (let run = 0; run < 5; run++) {
      await restartApplication(orvale)
      wrongPasswordTimes.push(await measureWrongPassword(orvale.page))
      unlockTimes.push(await measureUnlock(orvale.page))
    }
    const baseline = median(wrongPasswordTimes)
    const idleTimeUnlocked = await measureProcessorTimeWhenIdle(orvale.processId)
    const megabytes = readMemoryMegabytes(orvale.processId)

    await restartApplication(orvale)
    await orvale.page.getByRole('button', { name: 'Unlock journal' }).waitFor()
    const idleTimeLocked = await measureProcessorTimeWhenIdle(orvale.processId)
    return [
      { what: 'unlock the journal with the password', ms: median(unlockTimes), budget: baseline + 100, baseline },
      { what: 'memory of the main process', megabytes, budget: 200 },
      { what: 'processor time per second, idle and unlocked', ms: idleTimeUnlocked, budget: 10 },
      { what: 'processor time per second, idle and locked', ms: idleTimeLocked, budget: 30 },
    ]
  } finally {
    await orvale.stopAndCleanUp()
  }
}

/** Kills the program and starts it again. Quitting could show a dialog if a chapter is being written. */
async function restartApplication(orvale: Application): Promise<void> {
  await orvale.kill()
  await orvale.start()
}

/**
 * Measures how long the program takes to refuse a wrong password. Unlocking can't be faster, because it begins with the
 * same step: deriving a key from the password.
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
    const nextFrame = () => new Promise(requestAnimationFrame)
    const findButton = (label) => [...document.querySelectorAll('button')].find((button) => label.test(button.textContent))
    const start = performance.now()
    findButton(/^Unlock journal$/).click()
    while (!findButton(/^(Open journal|Continue today's entry)$/)) await nextFrame()
    return performance.now() - start
  })()`)
}

/** Returns the processor time that the idle program and its child processes use per second, in milliseconds. */
async function measureProcessorTimeWhenIdle(processId: number): Promise<number> {
  await sleep(5000)
  const timeBefore = readTotalProcessorTime(processId)
  await sleep(IDLE_SECONDS * 1000)
  return (readTotalProcessorTime(processId) - timeBefore) / IDLE_SECONDS
}
