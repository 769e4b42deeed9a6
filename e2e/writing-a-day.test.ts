/** A day of someone who writes, and to whom everything happens that can take words away. */

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { useApplication } from './application.ts'
import { openNewJournal, signIn, unlock } from './new-journal.ts'
import { paste } from './paste.ts'

const orvale = useApplication()

const text = () => orvale.page.locator('.bn-editor')
const type = (words: string) => orvale.page.keyboard.type(words)
const press = (key: string) => orvale.page.keyboard.press(key)
const button = (name: string | RegExp) => orvale.page.getByRole('button', { name, exact: true })

/** What the journal holds for the day on the page, a line a block. */
const stored = () =>
  orvale.page.evaluate<string | null>(`(async () => {
    const entry = await database.entries.getByDate(location.hash.match(/date=([0-9-]+)/)[1])
    const line = ({ type, props, content }) => type === 'image' ? '[' + props.name + ']' : content.map(({ text }) => text).join('')
    return entry && JSON.parse(entry.content ?? '[]').map(line).join('\\n').trimEnd()
  })()`)

/** Saved, and the same on the page. */
const isKept = (words: string) => vi.waitFor(async () => expect(await stored()).toContain(words))

async function continueWriting(): Promise<void> {
  await button("Continue today's entry").click()
  await text().waitFor()
}

test('a new journal opens on today, ready to write', async () => {
  await openNewJournal(orvale.page)
  await orvale.page.locator('.bn-editor:focus').waitFor()
  await type('Up at six.')
  await orvale.page.waitForTimeout(790)
  await type(' Ana drove, and I held the thermos.') // while the first save runs
  await isKept('Up at six. Ana drove, and I held the thermos.')
})

test('of three pasted images, only the broken one is missing', async () => {
  await press('Enter')
  await paste(orvale.page, ['picture', 'nonsense', 'picture'])
  await orvale.page.getByText('1 of 3 images could not be pasted.').waitFor()
  await press('Control+End')
  await press('Backspace') // the empty line below the photo, which then ends the day
  await type('From the ridge.')
  await isKept('thermos.\n[image-1.png]\n[image-3.png]\nFrom the ridge.')
})

test('an image from elsewhere stops no sentence', async () => {
  await press('Enter')
  await paste(orvale.page, [], { 'text/plain': '![map](https://example.org/map.png)' })
  await type('We had no map.')
  await text().getByRole('link', { name: 'map' }).waitFor()
  await isKept('From the ridge.\nWe had no map.')
  await expect.poll(() => text().locator('[data-content-type=image]').count()).toBe(2)
})

test('a click on a link asks for the browser once', async () => {
  const asked = () => orvale.readLog().split('Blocked unexpected window.open attempt').length - 1
  await text().getByRole('link', { name: 'map' }).click()
  await expect.poll(asked).toBe(1)
  await orvale.page.waitForTimeout(300)
  expect(asked()).toBe(1)
  await press('Control+End')
})

test('nor does an image copied from another day', async () => {
  const today = await orvale.page.evaluate<string>('location.hash')
  await press('Control+A')
  await press('Control+C')
  await orvale.page.evaluate(`location.hash = '#/journal?date=2026-12-24'`)
  await orvale.page.getByRole('heading', { name: 'December 24' }).waitFor()
  await orvale.page.locator('.bn-editor:focus').waitFor() // an empty day is there to write, too
  await press('Control+V')
  await type(' Copied.')
  await orvale.page.getByText('Images cannot be copied between journal entries').waitFor()
  await isKept('thermos.\nFrom the ridge.\nWe had no map. Copied.')
  await orvale.page.evaluate(`location.hash = '${today}'`)
  await isKept('thermos.\n[image-1.png]\n[image-3.png]\nFrom the ridge.')
  await text().click()
  await press('Control+End')
})

test('the last letters before closing the window are there after the next start', async () => {
  const isClosed = orvale.page.waitForEvent('close')
  await type(' Back at ten.')
  await orvale.page.close({ runBeforeUnload: true })
  await isClosed
  await orvale.restart()
  await unlock(orvale.page)
  await continueWriting()
  expect(await text().innerText()).toContain('We had no map. Back at ten.')
  await expect.poll(() => text().locator('img').first().getAttribute('src')).toMatch(/^blob:/)
})

test('neither locking nor reloading in the middle of a sentence takes anything', async () => {
  await type(' Tired,')
  await orvale.page.evaluate('void appCrypto.lock()')
  await unlock(orvale.page)
  await text().waitFor()
  await type(' but')
  const isLoaded = orvale.page.waitForEvent('load')
  await press('F5')
  await isLoaded
  await text().waitFor()
  expect(await text().innerText()).toContain('We had no map. Back at ten. Tired, but')
})

test('a page that dies takes five seconds of unbroken writing at most, and nothing after a pause', async () => {
  await type(' happy.')
  await orvale.page.waitForTimeout(1500)
  const typedAt: number[] = []
  while (typedAt.length < 100) {
    await type(` ${typedAt.length}.`)
    typedAt.push(Date.now())
    await orvale.page.waitForTimeout(80)
  }
  const diedAt = Date.now()
  await orvale.crashPage()
  await text().waitFor()
  const words = (await text().innerText()).trim()
  expect(words).toContain('Tired, but happy.')
  const lastKept = Number(words.match(/\d+(?=\.)/g)?.at(-1)) // the last save may have parted a number
  expect(diedAt - (typedAt[lastKept] ?? 0)).toBeLessThan(7000)
  // Nobody can go back to the dead page. It would be to leave this one, and leaving closes the window.
  await expect.poll(() => orvale.page.evaluate('history.length')).toBe(1)
})

const STATUS = `(async () => {
  const today = new Date().toLocaleDateString('sv')
  return (await analysis.getEntrySchedulingStatuses([today]))[today]?.kind
})()`

test('a day is finished and opened again by keyboard, and can not be changed in between', async () => {
  const choose = async (item: string) => {
    await button('More page actions').focus()
    await press('Enter')
    await orvale.page.getByRole('menuitem', { name: item }).focus()
    await press('Enter')
    await orvale.page.locator('[role=alertdialog]:focus-within').waitFor() // otherwise Tab could lead to "Cancel"
    await press('Tab')
    await press('Enter')
    await orvale.page.getByRole('alertdialog').waitFor({ state: 'hidden' })
  }
  await choose('Finish entry')
  await orvale.page.locator('.bn-editor[contenteditable=false]').waitFor()
  // It can not be edited while it is analysed, which begins only a moment after it was finished.
  await expect.poll(() => orvale.page.evaluate(STATUS)).toBe('done')
  await choose('Edit entry')
  await orvale.page.locator('.bn-editor[contenteditable=true]').click()
  await press('Control+End')
  await type(' Good night.')
  await isKept('Good night.')
})

test('damaged keys cost a sign-in, and no word', async () => {
  await orvale.quit()
  writeFileSync(join(orvale.home, '.config/orvale-local-dev/user-cache.json'), '{"user_id": "')
  await orvale.start()
  await signIn(orvale.page)
  await unlock(orvale.page)
  await continueWriting()
  expect(await text().innerText()).toContain('Good night.')
  await press('Control+End')
})

test('a deleted day stays deleted, whatever was typed just before', async () => {
  await type(' And')
  await button('More page actions').click()
  await orvale.page.getByRole('menuitem', { name: 'Delete entry' }).click()
  await button('Delete entry').click()
  const today = new Date().toLocaleDateString('en-US', { dateStyle: 'full' })
  await button(`Open journal for ${today}`).click()
  await text().waitFor()
  await orvale.page.waitForTimeout(1000)
  expect(await stored()).toBeNull()
  expect((await text().innerText()).trim()).toBe('')
})
