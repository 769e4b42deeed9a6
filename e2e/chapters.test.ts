/** A month that is over is told back, without a click. */
import { expect, test, vi } from 'vitest'
import type { SynthesisState } from '#shared/synthesis.ts'
import { useApplication } from './application.ts'
import { finishDay } from './finish-day.ts'
import { openNewJournal } from './new-journal.ts'
import { paste } from './paste.ts'

const orvale = useApplication()
const inPage = <Result>(code: string) => orvale.page.evaluate<Result>(`(async () => ${code})()`)
const patience = { timeout: 60_000, interval: 200 }

const today = new Date()
const lastMonth = new Date(Date.UTC(today.getFullYear(), today.getMonth() - 1)).toISOString().slice(0, 7)
const chapter = () => inPage<SynthesisState>(`synthesis.getState({ kind: 'month', key: '${lastMonth}' })`)

const DAYS = [
  'We swam in the cold lake before breakfast, and I was so happy that I laughed.',
  'My sister Ana called. She has found a flat by the sea.',
  'First piano lesson. I played with both hands.',
]

test('three days of last month become a chapter with their photograph', async () => {
  const { page } = orvale
  await openNewJournal(page)
  await page.locator('.bn-editor:focus').waitFor()
  for (const [index, text] of DAYS.entries()) {
    await page.evaluate(`location.hash = '#/journal?date=${lastMonth}-1${index}'`)
    await page.getByRole('heading', { name: new RegExp(` 1${index}\\b`) }).waitFor()
    await page.locator('.bn-editor').click()
    await page.keyboard.type(text)
    if (index === 0) {
      await page.keyboard.press('Enter')
      await paste(page, ['picture'])
      await page.locator('[data-content-type=image] img').waitFor()
    }
    await finishDay(page)
    await page.locator('.bn-editor[contenteditable=false]').waitFor()
  }
  await vi.waitFor(async () => expect((await chapter()).kind).toBe('ready'), patience)
  const { synthesis } = (await chapter()) as Extract<SynthesisState, { kind: 'ready' }>
  expect(synthesis.document.scenes.flatMap(({ gallery }) => gallery?.images)).toHaveLength(1)
})
