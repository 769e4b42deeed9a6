/** Tests that text with characters such as `*` and `<` is shown unchanged everywhere. */

import { expect, test } from 'vitest'
import { LINES_WITH_SPECIAL_CHARACTERS } from '#dev/special-characters.ts'
import { startApplicationForTests } from './application.ts'
import { openNewJournal } from './new-journal.ts'
import { pasteFilesAndTexts } from './paste.ts'

const orvale = startApplicationForTests()

const splitLines = (text: string) => text.split(/\s*\n\s*/).filter(Boolean)

test('moments show the text of their day unchanged', async () => {
  await openNewJournal(orvale.page)
  const content = LINES_WITH_SPECIAL_CHARACTERS.map((text) => ({
    type: 'paragraph',
    content: [{ type: 'text', text, styles: {} }],
  }))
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
  const momentTexts: string[] = []
  for (const id of ids) {
    await orvale.page.evaluate(`location.hash = '#/moment/${id}'`)
    const text = orvale.page.locator('main .font-book.text-write')
    await expect.poll(() => text.innerText().catch(() => '')).not.toBe(momentTexts.at(-1) ?? '')
    momentTexts.push(await text.innerText())
  }
  expect(splitLines(momentTexts.join('\n')).sort()).toEqual([...LINES_WITH_SPECIAL_CHARACTERS].sort())
})

test('a prompt shows its text unchanged, also when it is edited again', async () => {
  const { page } = orvale
  await page.getByRole('link', { name: 'Chat' }).click()
  const messageField = page.getByRole('textbox', { name: 'Message' }).last()
  await messageField.click()
  await pasteFilesAndTexts(page, [], { 'text/plain': LINES_WITH_SPECIAL_CHARACTERS.join('\n') })
  await page.getByRole('button', { name: 'Send message' }).click()
  const prompt = page.locator('[data-prompt]').last()
  await expect
    .poll(async () => splitLines(await prompt.innerText()))
    .toEqual([...LINES_WITH_SPECIAL_CHARACTERS, 'Show more'])
  await prompt.hover()
  await page.getByRole('button', { name: 'Rewind to here' }).click()
  await expect.poll(async () => splitLines(await messageField.innerText())).toEqual(LINES_WITH_SPECIAL_CHARACTERS)
})
