/** Tests that a finished entry is analysed, even if the program is killed meanwhile. */

import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { disturbAiService, startApplicationForTests } from './application.ts'
import { finishDay } from './finish-day.ts'
import { openNewJournal, submitEncryptionPassword } from './new-journal.ts'

const orvale = startApplicationForTests()

const button = (name: string) => orvale.page.getByRole('button', { name, exact: true })
const overview = () => orvale.page.locator('#entry-overview-panel')
const waitUntilAnalysed = () => overview().getByText('Analysis complete').waitFor({ timeout: 60_000 })

const FIRST_PARAGRAPH = 'My sister Ana called this morning. She has found a flat by the sea.'
const SECOND_PARAGRAPH = 'In the afternoon I had my first piano lesson. I played with both hands, and I laughed.'

/** Opens the day overview, unless it is already open. It may be open after the program was killed. */
async function openOverview(): Promise<void> {
  await button('Day overview').or(overview()).first().waitFor()
  if (!(await overview().isVisible())) await button('Day overview').click()
}

async function writeAndFinish(...paragraphs: string[]): Promise<void> {
  await orvale.page.locator('.bn-editor').click()
  for (const [index, text] of paragraphs.entries()) {
    if (index > 0) await orvale.page.keyboard.press('Enter')
    await orvale.page.keyboard.type(text)
  }
  await finishDay(orvale.page)
  await openOverview()
}

test('a finished entry becomes moments and threads without another click', async () => {
  await openNewJournal(orvale.page)
  await writeAndFinish(FIRST_PARAGRAPH, SECOND_PARAGRAPH)
  await waitUntilAnalysed()
  for (const name of ['Ana', 'Piano']) await overview().getByRole('button', { name, exact: true }).waitFor()

  const moments = await orvale.page.evaluate<string[]>(`(async () => {
    const day = location.hash.match(/date=([0-9-]+)/)?.[1] ?? new Date().toLocaleDateString('sv')
    const entry = await database.entries.getByDate(day)
    return (await database.moments.getByEntryId(entry.id)).map(({ content }) => content.replace(/\\[(.*?)\\]\\(.*?\\)/g, '$1'))
  })()`)
  for (const sentence of `${FIRST_PARAGRAPH} ${SECOND_PARAGRAPH}`.match(/[^.]+\./g) ?? []) {
    expect(moments.filter((content) => content.includes(sentence.trim()))).toHaveLength(1)
  }
})

test.each(['entry_extraction', 'linking'])(
  'if the program is killed during the %s, the next start continues the analysis',
  async (kind) => {
    const day = kind === 'linking' ? '2026-12-24' : '2026-12-25'
    await orvale.page.keyboard.press('Escape')
    await orvale.page.evaluate(`location.hash = '#/journal?date=${day}'`)
    await orvale.page.locator('.bn-editor[contenteditable=true]').waitFor()
    await disturbAiService({ kind, times: 1, delayMs: 20_000 })
    await writeAndFinish(`Ana came for ${day}. We played four hands.`)
    await overview().getByText('Analysing…').waitFor()
    await orvale.page.waitForTimeout(2000)
    await orvale.kill()
    await orvale.start()
    await submitEncryptionPassword(orvale.page)
    await orvale.page.getByRole('button', { name: /^(Open journal|Continue today's entry)$/ }).waitFor()
    await orvale.page.evaluate(`location.hash = '#/journal?date=${day}'`)
    await openOverview()
    await waitUntilAnalysed()
  },
)

test('the logs contain no text of the journal', () => {
  const logs = readdirSync(orvale.home, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.log'))
  const logText = logs.map((name) => readFileSync(join(orvale.home, name), 'utf8')).join()
  expect(logText).toContain('Analysis complete')
  for (const word of ['Ana ', 'piano', 'Piano', 'flat by']) expect(logText).not.toContain(word)
})
