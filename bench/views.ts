import type { Page } from 'playwright-core'
import { startWithTenYearJournal } from '#dev/journal/start-with-ten-years.ts'
import { Application } from '#e2e/application.ts'
import { submitEncryptionPassword } from '#e2e/new-journal.ts'
import type { Measurement } from './measurement.ts'
import { createProcessorTimer } from './page-timing.ts'

const ZOOM_STEPS = 80

/**
 * Measures how fast the page draws the data of ten years. Needs a build (`npm run build`). The browser draws without a
 * graphics card.
 */
export async function measureLargeViews(): Promise<Measurement[]> {
  const orvale = new Application()
  try {
    await startWithTenYearJournal(orvale)
    await submitEncryptionPassword(orvale.page)
    return [
      { what: 'zoom the timeline of the longest thread', ms: await measureZoomStep(orvale.page), budget: 16 },
      { what: 'slowest frame while months of images scroll', ms: await measureScrolling(orvale.page), budget: 33 },
      { what: 'open the chapters of ten years', ms: await measureChapterLibrary(orvale.page), budget: 500 },
    ]
  } finally {
    await orvale.stopAndCleanUp()
  }
}

/** Measures how long it takes to show the first chapter covers, and then to find the oldest chapter by searching. */
async function measureChapterLibrary(page: Page): Promise<number> {
  const oldestMonth = await page.evaluate<string>(
    'database.moments.getMonthCounts().then((months) => months.at(-1).monthKey)',
  )
  const monthName = new Date(`${oldestMonth}-15`).toLocaleDateString('en-US', { month: 'long', year: 'numeric' })
  const start = performance.now()
  await page.getByRole('link', { name: 'Chapters' }).click()
  await page.locator('[data-chapter-cover]').nth(20).waitFor()
  await page.getByLabel('Search chapters').fill(monthName)
  await page.getByRole('button', { name: `Open ${monthName}` }).waitFor()
  return performance.now() - start
}

/** Returns the processor time that the page needs for one step of the mouse wheel over the timeline. */
async function measureZoomStep(page: Page): Promise<number> {
  await page.getByRole('link', { name: 'Threads' }).click()
  await page.getByRole('list', { name: 'Threads' }).getByRole('button').first().click()
  await page.getByRole('tab', { name: 'History' }).click()
  const timeline = page.getByRole('region', { name: 'Chronological timeline' })
  await timeline.getByRole('button').first().waitFor()

  const readTime = await createProcessorTimer(page)
  const start = await readTime()
  await timeline.hover()
  for (let step = 0; step < ZOOM_STEPS; step++) {
    const isFirstHalf = step < ZOOM_STEPS / 2
    await page.mouse.wheel(0, isFirstHalf ? 10 : -10)
  }
  return ((await readTime()) - start) / ZOOM_STEPS
}

/** Returns the time of the slowest frame while the calendar scrolls through months with many photos. */
async function measureScrolling(page: Page): Promise<number> {
  await page.getByRole('link', { name: 'Journal' }).click()
  const month = page.locator('[role=grid][aria-hidden=false]')
  await page.getByRole('button', { name: 'Previous month' }).click()
  await month.getByRole('img').nth(15).waitFor()
  await month.hover()
  const frameDurations = page.evaluate<number[]>(`(async () => {
    const times = []
    while (times.length < 90) times.push(await new Promise(requestAnimationFrame))
    return times.slice(1).map((time, index) => time - times[index])
  })()`)
  await page.mouse.wheel(0, -200)
  // Round down. The budget of 33 ms allows two frames of a 60 Hz screen, which take 33.3 ms.
  return Math.floor(Math.max(...(await frameDurations)))
}
