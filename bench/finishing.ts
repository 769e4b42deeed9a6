import type { Page } from 'playwright-core'
import { startWithTenYearJournal } from '#dev/journal/start-with-ten-years.ts'
import { Application } from '#e2e/application.ts'
import { submitEncryptionPassword } from '#e2e/new-journal.ts'
import { type Measurement, median } from './measurement.ts'
import { WAIT_FOR_DRAWN_FRAME } from './page-timing.ts'
import { readMemoryMegabytes } from './processes.ts'

const DAYS = 30
const SEARCHES = [
  'Jonas',
  'garden',
  'a walk by the sea',
  'work',
  'piano',
  'xylophone',
  'an old friend',
  'sister',
  'lake',
  '',
]

/**
 * Measures how fast the program reacts to typing and to requests while it analyses thirty days in the ten-year journal.
 * The baselines are the same measurements before the analysis.
 */
export async function measureTypingDuringAnalysis(): Promise<Measurement[]> {
  const orvale = new Application()
  try {
    await startWithTenYearJournal(orvale)
    const { page } = orvale
    await submitEncryptionPassword(page)
    await page.getByRole('button', { name: /^(Open journal|Continue today's entry)$/ }).click()
    await page.locator('.bn-editor').click()
    await page.waitForTimeout(5000) // until the program has started completely

    await page.evaluate(START_MEASURING)
    const before = await measureTypingUntil(page, (letterCount) => letterCount === 100)
    await page.evaluate(FINISH_DAYS)
    const during = await measureTypingUntil(
      page,
      async (letterCount) => letterCount >= 200 && (await isAnalysisFinished(page)),
    )
    await requireAnalysedDays(page)
    for (const term of SEARCHES) await page.evaluate(`search.query(${JSON.stringify({ term })})`)
    return [
      ...compareTimes(before, during),
      { what: 'memory of the main process afterwards', megabytes: readMemoryMegabytes(orvale.processId), budget: 220 },
    ]
  } finally {
    await orvale.stopAndCleanUp()
  }
}

/** Times in milliseconds: until each typed letter was drawn, and until the main process has answered each request. */
type Times = Record<'letterTimes' | 'responseTimes', number[]>

/** Types letters until `isOver` returns true. Returns how long each letter and each request took. */
async function measureTypingUntil(
  page: Page,
  isOver: (letterCount: number) => boolean | Promise<boolean>,
): Promise<Times> {
  await page.evaluate('letterTimes.length = responseTimes.length = 0')
  for (let letterCount = 0; !(await isOver(letterCount)); letterCount++) {
    await page.keyboard.press('abcde '[letterCount % 6] as string)
    await page.waitForTimeout(80)
  }
  return page.evaluate<Times>('({ letterTimes, responseTimes })')
}

const isAnalysisFinished = (page: Page) =>
  page.evaluate<boolean>('analysis.getActivityStatus().then((status) => !status.isAnalyzing)')

async function requireAnalysedDays(page: Page): Promise<void> {
  const states = await page.evaluate<string[]>(
    `analysis.getEntrySchedulingStatuses(days).then((all) => Object.values(all).map(({ kind }) => kind))`,
  )
  if (states.some((state) => state !== 'done')) throw new Error(`Not all days are analysed: ${states}`)
}

function compareTimes(before: Times, during: Times): Measurement[] {
  return [
    {
      what: 'type a letter while thirty days are analysed',
      ms: median(during.letterTimes),
      budget: 16,
      baseline: median(before.letterTimes),
    },
    {
      what: '  the slowest of a hundred letters',
      ms: quantile(during.letterTimes, 0.99),
      budget: 32,
      baseline: quantile(before.letterTimes, 0.99),
    },
    {
      what: 'request to the main process in the meantime',
      ms: median(during.responseTimes),
      budget: 5,
      baseline: median(before.responseTimes),
    },
    {
      what: '  the slowest of a thousand requests',
      ms: quantile(during.responseTimes, 0.999),
      budget: 50,
      baseline: quantile(before.responseTimes, 0.999),
    },
  ]
}

/** Returns the value that is higher than the given share of all values. With a share of 0.5, this is the median. */
function quantile(values: number[], share: number): number {
  const sortedValues = values.toSorted((a, b) => a - b)
  return sortedValues[Math.floor((values.length - 1) * share)] as number
}

const FINISH_DAYS = `(async () => {
  const text = (day) => 'On day ' + day + ' I ran nine kilometres with Jonas. Later we cooked, and my sister called.'
  globalThis.days = Array.from({ length: ${DAYS} }, (_, index) => '2001-03-' + String(index + 1).padStart(2, '0'))
  const ids = []
  for (const entry_date of days) {
    const content = JSON.stringify([{ type: 'paragraph', content: [{ type: 'text', text: text(entry_date), styles: {} }] }])
    ids.push((await database.entries.upsert({ entry_date, content, updated_at: null })).id)
  }
  await database.entries.markManyFinished(ids)
})()`

/**
 * JavaScript code for the page. It measures how long it takes until a typed letter is drawn (`letterTimes`), and until
 * the main process has answered a small request (`responseTimes`). It sends these requests all the time.
 */
const START_MEASURING = `{
  globalThis.letterTimes = []
  globalThis.responseTimes = []
  const waitForDrawnFrame = ${WAIT_FOR_DRAWN_FRAME}
  document.addEventListener('keydown', async () => {
    const start = performance.now()
    letterTimes.push((await waitForDrawnFrame()) - start)
  }, true)
  const sendRequests = async () => {
    const start = performance.now()
    await analysis.getOutdatedCount()
    responseTimes.push(performance.now() - start)
    setTimeout(sendRequests, 20)
  }
  void sendRequests()
}`
