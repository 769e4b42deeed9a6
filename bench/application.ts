import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { startWithTenYears } from '#dev/journal/hand-over.ts'
import { Application } from '#e2e/application.ts'
import { PASSWORD } from '#e2e/new-journal.ts'
import { type Figure, median } from './figures.ts'

const IDLE_SECONDS = 20

/** The last build with the ten-year journal, as its user meets it. Reads what Linux tells of processes. */
export async function figures(): Promise<Figure[]> {
  const orvale = new Application()
  try {
    await startWithTenYears(orvale)
    // The first unlock looks once through all moments for what an older version left.
    await unlock(orvale.page)
    const unlocks: number[] = []
    const derivations: number[] = []
    for (let run = 0; run < 5; run++) {
      await startAfresh(orvale)
      derivations.push(await refuseWrongPassword(orvale.page))
      unlocks.push(await unlock(orvale.page))
    }
    const derivation = median(derivations)
    const idleOpen = await idleTime(orvale.processId)
    const memory = Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${orvale.processId}/status`, 'utf8'))?.[1]) / 1024

    await startAfresh(orvale)
    await orvale.page.getByRole('button', { name: 'Unlock journal' }).waitFor()
    const idleLocked = await idleTime(orvale.processId)
    return [
      { what: 'typed password to usable journal', ms: median(unlocks), budget: derivation + 100, bare: derivation },
      { what: 'memory of the main process', megabytes: memory, budget: 200 },
      { what: 'processor time a second, idle and open', ms: idleOpen, budget: 10 },
      { what: 'processor time a second, idle and locked', ms: idleLocked, budget: 30 },
    ]
  } finally {
    await orvale.end()
  }
}

/** Without the question whether to quit in the middle of a chapter. */
async function startAfresh(orvale: Application): Promise<void> {
  await orvale.kill()
  await orvale.start()
}

/** Takes no more than the derivation of a key. */
async function refuseWrongPassword(page: Page): Promise<number> {
  await page.waitForTimeout(1000) // for the start to end
  return page.evaluate<number>(`(async () => {
    const start = performance.now()
    await appCrypto.unlock({ password: 'a wrong one' })
    return performance.now() - start
  })()`)
}

/** Answers the time from the press of the button to the frame that shows the journal's first page. */
async function unlock(page: Page): Promise<number> {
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

/** Milliseconds of processor time that the program and all that it started use in a second, while nobody does anything. */
async function idleTime(program: number): Promise<number> {
  await sleep(5000)
  const before = processorTime(program)
  await sleep(IDLE_SECONDS * 1000)
  return (processorTime(program) - before) / IDLE_SECONDS
}

function processorTime(program: number): number {
  const processes = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap(readProcess)
  const timeOf = (id: number): number =>
    processes
      .filter((process) => process.id === id || process.parent === id)
      .reduce((sum, process) => sum + (process.id === id ? process.ms : timeOf(process.id)), 0)
  return timeOf(program)
}

function readProcess(id: string): { id: number; parent: number; ms: number }[] {
  try {
    const fields = readFileSync(`/proc/${id}/stat`, 'utf8').split(') ').at(-1)?.split(' ').map(Number) ?? []
    const { 1: parent = 0, 11: user = 0, 12: system = 0 } = fields
    return [{ id: Number(id), parent, ms: (user + system) * 10 }] // counted in hundredths of a second
  } catch {
    return [] // ended meanwhile
  }
}
