/** A month that is over is told back, without a click. */

import { expect, test, vi } from 'vitest'
import type { SynthesisState } from '#shared/synthesis.ts'
import { disturbAiService, turnBackendSwitch, useApplication } from './application.ts'
import { finishDay } from './finish-day.ts'
import { openNewJournal, unlock } from './new-journal.ts'
import { paste } from './paste.ts'

const orvale = useApplication()
const inPage = <Result>(code: string) => orvale.page.evaluate<Result>(`(async () => ${code})()`)
const patience = { timeout: 60_000, interval: 200 }

const today = new Date()
const lastMonth = new Date(Date.UTC(today.getFullYear(), today.getMonth() - 1)).toISOString().slice(0, 7)
const chapter = () => inPage<SynthesisState>(`synthesis.getState({ kind: 'month', key: '${lastMonth}' })`)

const told = async () => JSON.stringify(((await chapter()) as { synthesis?: object }).synthesis)

/** Writes a day of last month, with a photograph if asked to, and finishes it. */
async function writeDay(day: number, text: string, { withPicture = false } = {}): Promise<void> {
  const { page } = orvale
  await page.evaluate(`location.hash = '#/journal?date=${lastMonth}-${day}'`)
  await page.getByRole('heading', { name: new RegExp(` ${day}\\b`) }).waitFor()
  await page.locator('.bn-editor[contenteditable=true]').click()
  await page.keyboard.type(text)
  if (withPicture) {
    await page.keyboard.press('Enter')
    await paste(page, ['picture'])
    await page.locator('[data-content-type=image] img').waitFor()
  }
  await finishDay(page)
  await page.locator('.bn-editor[contenteditable=false]').waitFor()
}

test('three days of last month become a chapter with their photograph', async () => {
  await openNewJournal(orvale.page)
  await orvale.page.locator('.bn-editor:focus').waitFor()
  await writeDay(10, 'We swam in the cold lake before breakfast, and I was so happy that I laughed.', {
    withPicture: true,
  })
  await writeDay(11, 'My sister Ana called. She has found a flat by the sea.')
  await writeDay(12, 'First piano lesson. I played with both hands.')
  await vi.waitFor(async () => expect(await told()).toContain('piano'), patience)
  const { synthesis } = (await chapter()) as Extract<SynthesisState, { kind: 'ready' }>
  expect(synthesis.document.scenes.flatMap(({ gallery }) => gallery?.images)).toHaveLength(1)
})

test('its cover leads to the chapter, and the words there to their moments', async () => {
  const { page } = orvale
  await page.getByRole('link', { name: 'Chapters' }).click()
  await page.locator('[data-chapter-cover]').click()
  await page.getByRole('button', { name: /^Open image 1/ }).waitFor()
  await page.getByRole('button', { name: /swam in the cold lake/ }).press('Enter')
  await page.getByRole('dialog').getByText('before breakfast, and I was so happy').waitFor()
  await page.keyboard.press('Escape')
})

test('who quits while a chapter is written is asked, and finds it written after the next start', async () => {
  await disturbAiService({ kind: 'chapter_document_v1', times: 1, delayMs: 60_000 })
  await writeDay(13, 'Soup with Jonas, and then more soup.')
  await vi.waitFor(
    async () => expect(await inPage('synthesis.getQueueState()')).toMatchObject({ kind: 'running' }),
    patience,
  )
  const { page } = orvale
  const isClosed = page.waitForEvent('close')
  await page.evaluate('void shellAPI.requestQuit()')
  await page.getByText('Orvale is still generating a chapter.').waitFor()
  await page.getByRole('button', { name: 'Quit', exact: true }).click()
  await isClosed

  await orvale.restart()
  await unlock(orvale.page)
  await vi.waitFor(async () => expect(await told()).toContain('Soup'), patience)
})

test('without a connection the library, the chapter and its photograph are there', async () => {
  await turnBackendSwitch({ unreachable: true })
  await orvale.restart()
  await unlock(orvale.page)
  await orvale.page.getByRole('link', { name: 'Chapters' }).click()
  await orvale.page.locator('[data-chapter-cover]').click()
  await orvale.page.getByText('Soup').first().waitFor()
  await orvale.page.getByRole('button', { name: /^Open image 1/ }).scrollIntoViewIfNeeded()
  await orvale.page.locator('main img[src^="blob:"]').first().waitFor()
})
