/** Tests how the user finds analysed days in the calendar, and opens their moments and threads. */

import { expect, test } from 'vitest'
import { startApplicationForTests } from './application.ts'
import { finishDay } from './finish-day.ts'
import { openNewJournal } from './new-journal.ts'

const ANALYSIS_TIMEOUT_MS = 60_000

const orvale = startApplicationForTests()

/**
 * Exact matters for plain names, so that 'Save' does not match a longer label. Playwright ignores
 * it for a regular expression.
 */
const button = (name: string | RegExp) => orvale.page.getByRole('button', { name, exact: true })
/** Returns the button of a day in the calendar. */
const calendarDay = (daysAgo = 0) => {
  const date = new Date()
  // A day before the first rolls over into the month before: one day before 1 March is the last of
  // February.
  date.setDate(date.getDate() - daysAgo)
  const dateText = date.toLocaleDateString('en-US', { dateStyle: 'full' })
  // The name is matched as a part, because the label goes on after the date, for example with ',
  // entry, analysed'.
  return orvale.page.getByRole('gridcell').getByRole('button', { name: `Open journal for ${dateText}` })
}
const dialog = (name: string) => orvale.page.getByRole('dialog', { name })

async function writeAndFinish(words: string): Promise<void> {
  await orvale.page.locator('.bn-editor').click()
  await orvale.page.keyboard.type(words)
  await finishDay(orvale.page)
  // The editor turns read-only once the day is finished. Returning sooner would let the caller
  // leave the page in the middle of that.
  await orvale.page.locator('.bn-editor[contenteditable=false]').waitFor()
}

test('the calendar shows that two finished days are analysed', async () => {
  await openNewJournal(orvale.page)
  await writeAndFinish('Went running with my sister Ana along the river. She was faster than me again.')

  await orvale.page.getByRole('link', { name: 'Journal' }).first().click()
  // Starts from today's cell and goes one day back by keyboard, so the second entry belongs to
  // yesterday.
  await calendarDay().press('ArrowLeft')
  await orvale.page.keyboard.press('Enter')
  await writeAndFinish('Ana came for dinner and cooked soup. My sister Ana thinks of moving to Lisbon.')

  await orvale.page.getByRole('link', { name: 'Journal' }).first().click()
  // Says nothing about the date. Combined with a day through and(), both have to match the same
  // button.
  const analysed = orvale.page.getByRole('button', { name: /, entry, analysed$/ })
  await calendarDay(1).and(analysed).waitFor({ timeout: ANALYSIS_TIMEOUT_MS })
  await button('Today').click()
  await calendarDay().and(analysed).waitFor({ timeout: ANALYSIS_TIMEOUT_MS })
})

test('the calendar still marks written days in a high-contrast theme', async () => {
  await orvale.page.emulateMedia({ forcedColors: 'active' })
  // Forced colours let the browser replace the page's own colours, so the mark is looked for in
  // the background image.
  const readBackground = `getComputedStyle(document.querySelector('[data-entry-state=finished] i')).backgroundImage`
  expect(await orvale.page.evaluate(readBackground)).toContain('gradient')
  // The page is shared with the tests below, which should see it in its usual colours.
  await orvale.page.emulateMedia({ forcedColors: 'none' })
})

test('opens a moment of a day, its thread and another moment, and one step back returns to the day', async () => {
  await calendarDay().click()
  // Kept before any dialog opens. Moment, thread and second moment are then passed through, and a
  // single step back has to end at this address.
  const dayUrl = orvale.page.url()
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
  expect(orvale.page.url()).toBe(dayUrl)
  expect(await orvale.page.locator('.bn-editor').innerText()).toContain('Went running')
})

test('a long name without spaces fits on the page of its thread', async () => {
  const { page } = orvale
  await page.getByRole('link', { name: 'Threads' }).click()
  await button(/^Ana/).click()
  await button('More thread actions').click()
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  // 16 letters times 12 make 192 without a space, so there is no ordinary place to break the line.
  await page.getByLabel('Thread name').fill('Donaudampfschiff'.repeat(12))
  await button('Save').click()
  const heading = page.getByRole('heading', { name: /^Donau/ })
  await heading.waitFor()
  // The scroll width is larger than the client width when text sticks out, so 0 means that it
  // fits.
  expect(await heading.evaluate((element) => element.scrollWidth - element.clientWidth)).toBe(0)
})
