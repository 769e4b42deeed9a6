/** Tests that no text is lost while the user writes, whatever happens to the page and the program. */

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startApplicationForTests } from './application.ts'
import { openNewJournal, signInOnPage, submitEncryptionPassword } from './new-journal.ts'
import { pasteFilesAndTexts } from './paste.ts'

const orvale = startApplicationForTests()

const editor = () => orvale.page.locator('.bn-editor')
const type = (words: string) => orvale.page.keyboard.type(words)
const press = (key: string) => orvale.page.keyboard.press(key)
const button = (name: string | RegExp) => orvale.page.getByRole('button', { name, exact: true })

/** Returns the stored text of the day on the page, with one line for each block, or null if there is no entry. */
const readStoredText = () =>
  orvale.page.evaluate<string | null>(`(async () => {
    const entry = await database.entries.getByDate(location.hash.match(/date=([0-9-]+)/)[1])
    const line = ({ type, props, content }) => type === 'image' ? '[' + props.name + ']' : content.map(({ text }) => text).join('')
    return entry && JSON.parse(entry.content ?? '[]').map(line).join('\\n').trimEnd()
  })()`)

/** Waits until the stored text contains the given text. */
const waitUntilSaved = (words: string) => vi.waitFor(async () => expect(await readStoredText()).toContain(words))

async function openTodaysEntry(): Promise<void> {
  await button("Continue today's entry").click()
  await editor().waitFor()
}

test('a new journal opens the entry of today, with the focus in its text', async () => {
  await openNewJournal(orvale.page)
  await orvale.page.locator('.bn-editor:focus').waitFor()
  await type('Up at six.')
  await orvale.page.waitForTimeout(790)
  await type(' Ana drove, and I held the thermos.') // while the first save runs
  await waitUntilSaved('Up at six. Ana drove, and I held the thermos.')
})

test('of three pasted images, only the broken one is left out', async () => {
  await press('Enter')
  await pasteFilesAndTexts(orvale.page, ['image', 'invalid', 'image'])
  await orvale.page.getByText('1 of 3 images could not be pasted.').waitFor()
  await press('Control+End')
  await press('Backspace') // delete the empty line below the image
  await type('From the ridge.')
  await waitUntilSaved('thermos.\n[image-1.png]\n[image-3.png]\nFrom the ridge.')
})

test('the pasted link of an image becomes a normal link, and the user can go on typing', async () => {
  await press('Enter')
  await pasteFilesAndTexts(orvale.page, [], { 'text/plain': '![map](https://example.org/map.png)' })
  await type('We had no map.')
  await editor().getByRole('link', { name: 'map' }).waitFor()
  await waitUntilSaved('From the ridge.\nWe had no map.')
  await expect.poll(() => editor().locator('[data-content-type=image]').count()).toBe(2)
})

test('a click on a link tries to open it only once', async () => {
  const countBlockedWindows = () => orvale.readLog().split('Blocked unexpected window.open attempt').length - 1
  await editor().getByRole('link', { name: 'map' }).click()
  await expect.poll(countBlockedWindows).toBe(1)
  await orvale.page.waitForTimeout(300)
  expect(countBlockedWindows()).toBe(1)
  await press('Control+End')
})

test('text copied from another day is pasted without its images', async () => {
  const today = await orvale.page.evaluate<string>('location.hash')
  await press('Control+A')
  await press('Control+C')
  await orvale.page.evaluate(`location.hash = '#/journal?date=2026-12-24'`)
  await orvale.page.getByRole('heading', { name: 'December 24' }).waitFor()
  await orvale.page.locator('.bn-editor:focus').waitFor() // the editor also gets the focus on a day without text
  await press('Control+V')
  await type(' Copied.')
  await orvale.page.getByText('Images cannot be copied between journal entries').waitFor()
  await waitUntilSaved('thermos.\nFrom the ridge.\nWe had no map. Copied.')
  await orvale.page.evaluate(`location.hash = '${today}'`)
  await waitUntilSaved('thermos.\n[image-1.png]\n[image-3.png]\nFrom the ridge.')
  await editor().click()
  await press('Control+End')
})

test('text that is typed just before closing the window is saved', async () => {
  const isClosed = orvale.page.waitForEvent('close')
  await type(' Back at ten.')
  await orvale.page.close({ runBeforeUnload: true })
  await isClosed
  await orvale.restart()
  await submitEncryptionPassword(orvale.page)
  await openTodaysEntry()
  expect(await editor().innerText()).toContain('We had no map. Back at ten.')
  await expect.poll(() => editor().locator('img').first().getAttribute('src')).toMatch(/^blob:/)
})

test('no text is lost if the journal is locked or the page is reloaded while typing', async () => {
  await type(' Tired,')
  await orvale.page.evaluate('void appCrypto.lock()')
  await submitEncryptionPassword(orvale.page)
  await editor().waitFor()
  await type(' but')
  const isLoaded = orvale.page.waitForEvent('load')
  await press('F5')
  await isLoaded
  await editor().waitFor()
  expect(await editor().innerText()).toContain('We had no map. Back at ten. Tired, but')
})

test('a crash of the page loses at most five seconds of continuous typing, and nothing after a pause', async () => {
  await type(' happy.')
  await orvale.page.waitForTimeout(1500)
  const typedAt: number[] = []
  while (typedAt.length < 100) {
    await type(` ${typedAt.length}.`)
    typedAt.push(Date.now())
    await orvale.page.waitForTimeout(80)
  }
  const crashedAt = Date.now()
  await orvale.crashPage()
  await editor().waitFor()
  const words = (await editor().innerText()).trim()
  expect(words).toContain('Tired, but happy.')
  const lastSavedNumber = Number(words.match(/\d+(?=\.)/g)?.at(-1)) // the last saved number may be incomplete
  expect(crashedAt - (typedAt[lastSavedNumber] ?? 0)).toBeLessThan(7000)
  // The crashed page must not be in the history, because going back to it would close the window.
  await expect.poll(() => orvale.page.evaluate('history.length')).toBe(1)
})

const GET_ANALYSIS_STATUS = `(async () => {
  const today = new Date().toLocaleDateString('sv')
  return (await analysis.getEntrySchedulingStatuses([today]))[today]?.kind
})()`

test('an entry can be finished and reopened by keyboard, and is read-only in between', async () => {
  const choose = async (item: string) => {
    await button('More page actions').focus()
    await press('Enter')
    await orvale.page.getByRole('menuitem', { name: item }).focus()
    await press('Enter')
    await orvale.page.locator('[role=alertdialog]:focus-within').waitFor() // without this, Tab could go to "Cancel"
    await press('Tab')
    await press('Enter')
    await orvale.page.getByRole('alertdialog').waitFor({ state: 'hidden' })
  }
  await choose('Finish entry')
  await orvale.page.locator('.bn-editor[contenteditable=false]').waitFor()
  // The analysis begins shortly after the entry was finished. Until it is done, the entry can't be reopened.
  await expect.poll(() => orvale.page.evaluate(GET_ANALYSIS_STATUS)).toBe('done')
  await choose('Edit entry')
  await orvale.page.locator('.bn-editor[contenteditable=true]').click()
  await press('Control+End')
  await type(' Good night.')
  await waitUntilSaved('Good night.')
})

test('if the stored keys are damaged, the user signs in again and no text is lost', async () => {
  await orvale.quit()
  writeFileSync(join(orvale.home, '.config/orvale-local-dev/user-cache.json'), '{"user_id": "')
  await orvale.start()
  await signInOnPage(orvale.page)
  await submitEncryptionPassword(orvale.page)
  await openTodaysEntry()
  expect(await editor().innerText()).toContain('Good night.')
  await press('Control+End')
})

test('a deleted entry stays deleted, even if the user was typing just before', async () => {
  await type(' And')
  await button('More page actions').click()
  await orvale.page.getByRole('menuitem', { name: 'Delete entry' }).click()
  await button('Delete entry').click()
  const today = new Date().toLocaleDateString('en-US', { dateStyle: 'full' })
  await button(`Open journal for ${today}`).click()
  await editor().waitFor()
  await orvale.page.waitForTimeout(1000)
  expect(await readStoredText()).toBeNull()
  expect((await editor().innerText()).trim()).toBe('')
})
