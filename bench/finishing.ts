import { readFileSync } from 'node:fs'
import { startWithTenYearJournal } from '#dev/journal/start-with-ten-years.ts'
import { Application } from '#e2e/application.ts'
import { unlock } from '#e2e/new-journal.ts'
import { type Measurement, median } from './measurement.ts'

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
 * Measures typing and requests while thirty days are analysed in the ten-year journal. The baselines are the same
 * measurements before the analysis.
 */
export async function measure(): Promise<Measurement[]> {
  const orvale = new Application()
  try {
    await startWithTenYearJournal(orvale)
    const { page } = orvale
    await unlock(page)
    await page.getByRole('button', { name: /^(Open journal|Continue today's entry)$/ }).click()
    await page.locator('.bn-editor').click()
    await page.waitForTimeout(5000) // until the program has started completely

    await page.evaluate(START_MEASURING)
    const typeUntil = async (isOver: (keyPress: number) => boolean | Promise<boolean>) => {
      await page.evaluate('letters.length = answers.length = 0')
      for (let keyPress = 0; !(await isOver(keyPress)); keyPress++) {
        await page.keyboard.press('abcde '[keyPress % 6] as string)
        await page.waitForTimeout(80)
      }
      return page.evaluate<Record<'letters' | 'answers', number[]>>('({ letters, answers })')
    }
    const baseline = await typeUntil((keyPress) => keyPress === 100)
    await page.evaluate(FINISH_DAYS)
    const isQuiet = () => page.evaluate<boolean>('analysis.getActivityStatus().then((status) => !status.isAnalyzing)')
    const { letters, answers } = await typeUntil(async (keyPress) => keyPress >= 200 && (await isQuiet()))
    const states = await page.evaluate<string[]>(
      `analysis.getEntrySchedulingStatuses(days).then((all) => Object.values(all).map(({ kind }) => kind))`,
    )
    if (states.some((state) => state !== 'done')) throw new Error(`Not all days are analysed: ${states}`)
    for (const term of SEARCHES) await page.evaluate(`search.query(${JSON.stringify({ term })})`)
    const memory = Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${orvale.processId}/status`, 'utf8'))?.[1]) / 1024
    return [
      {
        what: 'type a letter while thirty days are analysed',
        ms: median(letters),
        budget: 16,
        baseline: median(baseline.letters),
      },
      {
        what: '  the slowest of a hundred letters',
        ms: quantile(letters, 0.99),
        budget: 32,
        baseline: quantile(baseline.letters, 0.99),
      },
      {
        what: 'request to the main process in the meantime',
        ms: median(answers),
        budget: 5,
        baseline: median(baseline.answers),
      },
      {
        what: '  the slowest of a thousand requests',
        ms: quantile(answers, 0.999),
        budget: 50,
        baseline: quantile(baseline.answers, 0.999),
      },
      { what: 'memory of the main process afterwards', megabytes: memory, budget: 220 },
    ]
  } finally {
    await orvale.end()
  }
}

const quantile = (values: number[], share: number) =>
  values.toSorted((a, b) => a - b)[Math.floor((values.length - 1) * share)] as number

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
 * Measures in the page how long it takes until a typed letter is drawn (`letters`), and until the main process has
 * answered a small request (`answers`). These requests are sent all the time.
 */
const START_MEASURING = `{
  globalThis.letters = []
  globalThis.answers = []
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => resolve(performance.now())
    port2.postMessage(null)
  }))
  document.addEventListener('keydown', async () => {
    const start = performance.now()
    letters.push((await painted()) - start)
  }, true)
  const ask = async () => {
    const start = performance.now()
    await analysis.getOutdatedCount()
    answers.push(performance.now() - start)
    setTimeout(ask, 20)
  }
  void ask()
}`
