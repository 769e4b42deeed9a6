import type { Page } from 'playwright-core'
import { startWithTenYears } from '#dev/journal/hand-over.ts'
import { Application } from '#e2e/application.ts'
import { unlock } from '#e2e/new-journal.ts'
import type { Figure } from './figures.ts'

const ZOOM_STEPS = 80

/** How smoothly the last build shows ten years, drawn without a graphics card. */
export async function figures(): Promise<Figure[]> {
  const orvale = new Application()
  try {
    await startWithTenYears(orvale)
    await unlock(orvale.page)
    return [
      { what: 'a zoom step of the longest thread', ms: await zoomStep(orvale.page), budget: 16 },
      { what: 'slowest frame while months of photos scroll', ms: await slowestFrame(orvale.page), budget: 33 },
      { what: 'library of ten years, first opened', ms: await openLibrary(orvale.page), budget: 500 },
    ]
  } finally {
    await orvale.end()
  }
}

/** Until the first covers and the oldest chapter can be seen. */
async function openLibrary(page: Page): Promise<number> {
  const oldest = await page.evaluate<string>(
    'database.moments.getMonthCounts().then((months) => months.at(-1).monthKey)',
  )
  const name = new Date(`${oldest}-15`).toLocaleDateString('en-US', { month: 'long', year: 'numeric' })
  const start = performance.now()
  await page.getByRole('link', { name: 'Chapters' }).click()
  await page.locator('[data-chapter-cover]').nth(20).waitFor()
  await page.getByLabel('Search chapters').fill(name)
  await page.getByRole('button', { name: `Open ${name}` }).waitFor()
  return performance.now() - start
}

/** The processor time that the page takes for one turn of the wheel over the timeline. */
async function zoomStep(page: Page): Promise<number> {
  await page.getByRole('link', { name: 'Threads' }).click()
  await page.getByRole('list', { name: 'Threads' }).getByRole('button').first().click()
  await page.getByRole('tab', { name: 'History' }).click()
  const timeline = page.getByRole('region', { name: 'Chronological timeline' })
  await timeline.getByRole('button').first().waitFor()

  const browser = await page.context().newCDPSession(page)
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' })
  const readTime = async () => {
    const { metrics } = await browser.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000
  }
  const start = await readTime()
  await timeline.hover()
  for (let step = 0; step < ZOOM_STEPS; step++) await page.mouse.wheel(0, step < ZOOM_STEPS / 2 ? 10 : -10)
  return ((await readTime()) - start) / ZOOM_STEPS
}

async function slowestFrame(page: Page): Promise<number> {
  await page.getByRole('link', { name: 'Journal' }).click()
  const month = page.locator('[role=grid][aria-hidden=false]')
  await page.getByRole('button', { name: 'Previous month' }).click()
  await month.getByRole('img').nth(15).waitFor()
  await month.hover()
  const frames = page.evaluate<number[]>(`(async () => {
    const times = []
    while (times.length < 90) times.push(await new Promise(requestAnimationFrame))
    return times.slice(1).map((time, index) => time - times[index])
  })()`)
  await page.mouse.wheel(0, -200)
  return Math.floor(Math.max(...(await frames))) // whole steps of the screen, which are a little over 16 ms
}
