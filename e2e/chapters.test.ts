/** Tests that Orvale writes a chapter about last month by itself. */

import { expect, test, vi } from 'vitest'
import type { SynthesisState } from '#shared/synthesis.ts'
import { disturbAiService, setBackendSwitches, startApplicationForTests } from './application.ts'
import { finishDay } from './finish-day.ts'
import { openNewJournal, submitEncryptionPassword } from './new-journal.ts'
import { pasteFilesAndTexts } from './paste.ts'

const orvale = startApplicationForTests()
const runInPage = <Result>(code: string) => orvale.page.evaluate<Result>(`(async () => ${code})()`)
const LONG_TIMEOUT = { timeout: 60_000, interval: 200 }

const today = new Date()
/**
 * Month -1 in January rolls over to December of the year before, so January 2027 gives '2026-12'.
 * The date is built in UTC because toISOString writes UTC; local midnight could slip into another
 * month.
 */
const lastMonth = new Date(Date.UTC(today.getFullYear(), today.getMonth() - 1)).toISOString().slice(0, 7)
const getChapterState = () => runInPage<SynthesisState>(`synthesis.getState({ kind: 'month', key: '${lastMonth}' })`)

/**
 * Gives undefined while there is no chapter yet. The expectation then fails and the wait around it
 * tries again.
 */
const readChapter = async () => JSON.stringify(((await getChapterState()) as { synthesis?: object }).synthesis)

/** Writes and finishes the entry of a day in last month. */
async function writeAndFinishDay(day: number, text: string, { withImage = false } = {}): Promise<void> {
  const { page } = orvale
  // The day goes into the address without a leading zero, so callers pass two digits.
  await page.evaluate(`location.hash = '#/journal?date=${lastMonth}-${day}'`)
  // Waits for the heading of the new day, or the words could land in the entry that was open
  // before. The word boundary keeps a day from matching a longer number.
  await page.getByRole('heading', { name: new RegExp(` ${day}\\b`) }).waitFor()
  await page.locator('.bn-editor[contenteditable=true]').click()
  await page.keyboard.type(text)
  if (withImage) {
    await page.keyboard.press('Enter')
    await pasteFilesAndTexts(page, ['image'])
    // The picture has to be in the entry before the day is finished, as the editor is read-only
    // afterwards.
    await page.locator('[data-content-type=image] img').waitFor()
  }
  await finishDay(page)
  await page.locator('.bn-editor[contenteditable=false]').waitFor()
}

test('three finished days of last month become a chapter with their image', async () => {
  await openNewJournal(orvale.page)
  await orvale.page.locator('.bn-editor:focus').waitFor()
  await writeAndFinishDay(10, 'We swam in the cold lake before breakfast, and I was so happy that I laughed.', {
    withImage: true,
  })
  await writeAndFinishDay(11, 'My sister Ana called. She has found a flat by the sea.')
  await writeAndFinishDay(12, 'First piano lesson. I played with both hands.')
  // Only the third day mentions the piano, so a chapter made from the first two days does not
  // pass.
  await vi.waitFor(async () => expect(await readChapter()).toContain('piano'), LONG_TIMEOUT)
  const { synthesis } = (await getChapterState()) as Extract<SynthesisState, { kind: 'ready' }>
  expect(synthesis.document.scenes.flatMap(({ gallery }) => gallery?.images)).toHaveLength(1)
})

test('a cover opens its chapter, and a sentence there opens its moment', async () => {
  const { page } = orvale
  await page.getByRole('link', { name: 'Chapters' }).click()
  await page.locator('[data-chapter-cover]').click()
  await page.getByRole('button', { name: /^Open image 1/ }).waitFor()
  await page.getByRole('button', { name: /swam in the cold lake/ }).press('Enter')
  await page.getByRole('dialog').getByText('before breakfast, and I was so happy').waitFor()
  await page.keyboard.press('Escape')
})

test('quitting while a chapter is written needs a confirmation, and the next start writes the chapter', async () => {
  // Holds one chapter request back for a minute, so that quitting finds it still running.
  await disturbAiService({ kind: 'chapter_document_v1', times: 1, delayMs: 60_000 })
  await writeAndFinishDay(13, 'Soup with Jonas, and then more soup.')
  await vi.waitFor(
    async () => expect(await runInPage('synthesis.getQueueState()')).toMatchObject({ kind: 'running' }),
    LONG_TIMEOUT,
  )
  const { page } = orvale
  // Listens before quitting is asked for, since the window could otherwise close unnoticed. It is
  // awaited only after the confirmation.
  const isClosed = page.waitForEvent('close')
  // With void the evaluation returns at once instead of waiting for the quit request, which the
  // dialog holds up.
  await page.evaluate('void shellAPI.requestQuit()')
  await page.getByText('Orvale is still generating a chapter.').waitFor()
  await page.getByRole('button', { name: 'Quit', exact: true }).click()
  await isClosed

  await orvale.restart()
  await submitEncryptionPassword(orvale.page)
  // Soup comes from day 13 alone, so this is the rewritten chapter and not the one from the first
  // test.
  await vi.waitFor(async () => expect(await readChapter()).toContain('Soup'), LONG_TIMEOUT)
})

test('chapters and their images can be opened offline', async () => {
  // Switched before the restart, so that starting and unlocking have to work without the backend
  // too.
  await setBackendSwitches({ unreachable: true })
  await orvale.restart()
  await submitEncryptionPassword(orvale.page)
  await orvale.page.getByRole('link', { name: 'Chapters' }).click()
  await orvale.page.locator('[data-chapter-cover]').click()
  await orvale.page.getByText('Soup').first().waitFor()
  await orvale.page.getByRole('button', { name: /^Open image 1/ }).scrollIntoViewIfNeeded()
  // A blob address means that the page shows the image from data it holds, not from a web address.
  await orvale.page.locator('main img[src^="blob:"]').first().waitFor()
})
