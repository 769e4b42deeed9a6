/** Whatever somebody writes, with signs that a program may take for its own, is shown elsewhere as it was written. */

import { expect, test } from 'vitest'
import { AWKWARD_LINES } from '#dev/awkward-lines.ts'
import { useApplication } from './application.ts'
import { openNewJournal } from './new-journal.ts'
import { paste } from './paste.ts'

const orvale = useApplication()

/**
 * Takes blank lines and the spaces around line breaks away, so that layout does not count: 'a \n\n
 * b' becomes 'a' and 'b'.
 */
const linesOf = (text: string) => text.split(/\s*\n\s*/).filter(Boolean)

test('in the moments of a day', async () => {
  await openNewJournal(orvale.page)
  const content = AWKWARD_LINES.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] }))
  // The content is turned into JSON twice. The inner pass makes the string that the entry stores,
  // the outer one makes a JavaScript literal of it, so that quotes and backslashes in the lines
  // can not end the code early. The loop has no limit of its own and goes on until the day has
  // moments.
  const ids = await orvale.page.evaluate<string[]>(`(async () => {
    const content = ${JSON.stringify(JSON.stringify(content))}
    const entry = await database.entries.upsert({ entry_date: '2026-12-24', content, updated_at: null })
    await database.entries.markFinished(entry.id, true)
    for (;;) {
      const moments = await database.moments.getByEntryId(entry.id)
      if (moments.length > 0) return moments.map(({ id }) => id)
      await new Promise((resolve) => setTimeout(resolve, 200))
    }
  })()`)
  const shown: string[] = []
  for (const id of ids) {
    await orvale.page.evaluate(`location.hash = '#/moment/${id}'`)
    const text = orvale.page.locator('main .font-book.text-write')
    // A new hash does not mean that the new moment is drawn yet. Waiting for a text other than the
    // last one keeps the previous moment from being read twice.
    await expect.poll(() => text.innerText().catch(() => '')).not.toBe(shown.at(-1) ?? '')
    shown.push(await text.innerText())
  }
  // A moment may hold several lines, and their order is not the point, so all are joined, split
  // and sorted. Sorting a copy leaves the shared list as it is for the next test.
  expect(linesOf(shown.join('\n')).sort()).toEqual([...AWKWARD_LINES].sort())
})

test('in a question, and when it is taken back', async () => {
  const { page } = orvale
  await page.getByRole('link', { name: 'Chat' }).click()
  const message = page.getByRole('textbox', { name: 'Message' }).last()
  await message.click()
  await paste(page, [], { 'text/plain': AWKWARD_LINES.join('\n') })
  await page.getByRole('button', { name: 'Send message' }).click()
  const prompt = page.locator('[data-prompt]').last()
  // 'Show more' is the label below a shortened prompt and comes along in its inner text.
  await expect.poll(async () => linesOf(await prompt.innerText())).toEqual([...AWKWARD_LINES, 'Show more'])
  await prompt.hover()
  await page.getByRole('button', { name: 'Rewind to here' }).click()
  await expect.poll(async () => linesOf(await message.innerText())).toEqual(AWKWARD_LINES)
})
