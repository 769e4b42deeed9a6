/** Two days become memory, and somebody looks back on them. */

import { expect, test } from 'vitest'
import { useApplication } from './application.ts'
import { finishDay } from './finish-day.ts'
import { openNewJournal } from './new-journal.ts'

const ANALYSIS_MS = 60_000

const orvale = useApplication()

const button = (name: string | RegExp) => orvale.page.getByRole('button', { name, exact: true })
/** The button of today, or of so many days before, in the calendar's month. */
const day = (before = 0) => {
  const time = new Date()
  time.setDate(time.getDate() - before)
  const date = time.toLocaleDateString('en-US', { dateStyle: 'full' })
  return orvale.page.getByRole('gridcell').getByRole('button', { name: `Open journal for ${date}` })
}
const dialog = (name: string) => orvale.page.getByRole('dialog', { name })

async function writeAndFinish(words: string): Promise<void> {
  await orvale.page.locator('.bn-editor').click()
  await orvale.page.keyboard.type(words)
  await finishDay(orvale.page)
  await orvale.page.locator('.bn-editor[contenteditable=false]').waitFor()
}

test('the calendar shows two finished days analysed', async () => {
  await openNewJournal(orvale.page)
  await writeAndFinish('Went running with my sister Ana along the river. She was faster than me again.')

  await orvale.page.getByRole('link', { name: 'Journal' }).first().click()
  await day().press('ArrowLeft')
  await orvale.page.keyboard.press('Enter')
  await writeAndFinish('Ana came for dinner and cooked soup. My sister Ana thinks of moving to Lisbon.')

  await orvale.page.getByRole('link', { name: 'Journal' }).first().click()
  const analysed = orvale.page.getByRole('button', { name: /, entry, analysed$/ })
  await day(1).and(analysed).waitFor({ timeout: ANALYSIS_MS })
  await button('Today').click()
  await day().and(analysed).waitFor({ timeout: ANALYSIS_MS })
})

test('a contrast theme leaves the calendar the lines of a written day', async () => {
  await orvale.page.emulateMedia({ forcedColors: 'active' })
  const lines = `getComputedStyle(document.querySelector('[data-entry-state=finished] i')).backgroundImage`
  expect(await orvale.page.evaluate(lines)).toContain('gradient')
  await orvale.page.emulateMedia({ forcedColors: 'none' })
})

test('a day leads to a moment, its thread and another moment, and one step back to the day', async () => {
  await day().click()
  const address = orvale.page.url()
  await button('Day overview').click()
  await button(/^Went running/).click()
  await dialog('Moment details').getByRole('button', { name: 'Ana: open thread Ana' }).click()

  await dialog('Thread details').getByRole('tab', { name: 'History' }).click()
  await dialog('Thread details')
    .getByRole('button', { name: /Ana came for dinner/ })
    .first()
    .click()
  await dialog('Moment details').getByRole('heading', { name: 'Ana came for dinner' }).waitFor()

  await orvale.page.goBack()
  await dialog('Moment details').waitFor({ state: 'detached' })
  expect(orvale.page.url()).toBe(address)
  expect(await orvale.page.locator('.bn-editor').innerText()).toContain('Went running')
})

test('a name without a blank stays on its page', async () => {
  const { page } = orvale
  await page.getByRole('link', { name: 'Threads' }).click()
  await button(/^Ana/).click()
  await button('More thread actions').click()
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await page.getByLabel('Thread name').fill('Donaudampfschiff'.repeat(12))
  await button('Save').click()
  const heading = page.getByRole('heading', { name: /^Donau/ })
  await heading.waitFor()
  expect(await heading.evaluate((element) => element.scrollWidth - element.clientWidth)).toBe(0)
})
