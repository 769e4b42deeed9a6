/** One journal on two laptops, which are not always online. */

import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { newEmail, readAiRequests, turnBackendSwitch, useApplication } from './application.ts'
import { openNewJournal, signIn, unlock } from './new-journal.ts'
import { paste } from './paste.ts'

const first = useApplication()
const second = useApplication()

const text = (page: Page) => page.locator('.bn-editor')
const appState = (page: Page) => page.evaluate<string>('appState.getState().then((now) => now.availabilityReason)')

async function writeBehind(page: Page, words: string) {
  await text(page).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(words)
}

/** Nobody waits here for the minute after which each laptop asks for news by itself. */
async function bothShow(check: (page: Page) => Promise<void>) {
  for (const { page } of [first, second]) {
    await vi.waitFor(
      async () => {
        for (const laptop of [first, second]) await laptop.page.evaluate('sync.forceSync()')
        await check(page)
      },
      { timeout: 60_000, interval: 500 },
    )
  }
}

test('a word written on one laptop is on the other, whose page stands open', async () => {
  const email = newEmail()
  await openNewJournal(first.page, { email })
  await first.page.locator('.bn-editor:focus').waitFor()
  await first.page.keyboard.type('Up at six.')
  await second.page.getByRole('link', { name: /sign in/i }).click()
  await signIn(second.page, email)
  await unlock(second.page)
  await second.page.getByRole('heading', { name: 'Ada' }).waitFor()
  await second.page.evaluate(`location.hash = '#/journal'`)
  await text(second.page).waitFor()
  await bothShow(async (page) => expect(await text(page).innerText()).toContain('Up at six.'))
})

test('what both write offline is whole on both afterwards, with a photo', async () => {
  await turnBackendSwitch({ unreachable: true })
  for (const { page } of [first, second]) await expect.poll(() => appState(page), { timeout: 60_000 }).not.toBe('ok')
  await writeBehind(first.page, ' Rain on the ridge.')
  await writeBehind(second.page, ' Ana drove.')
  await second.page.keyboard.press('Enter')
  await paste(second.page, ['picture'])
  await writeBehind(second.page, 'From the car.')
  await second.page.waitForTimeout(1000)
  await turnBackendSwitch({ unreachable: false })
  await bothShow(async (page) => {
    const shown = await text(page).innerText()
    for (const words of ['Up at six.', 'Rain on the ridge.', 'Ana drove.', 'From the car.'])
      expect(shown).toContain(words)
    expect(await text(page).locator('img[src^="blob:"]').count()).toBe(1) // without waiting, so that news is asked for again
  })
})

test('whoever types on sees the words of the other arrive, and loses no letter', async () => {
  const story = 'Then we walked down to the lake, and it took us the whole afternoon to find the boat again. '
  await writeBehind(second.page, ' Ana found the boat.')
  await second.page.waitForTimeout(1000)
  await second.page.evaluate('sync.forceSync()')
  await text(first.page).locator('p').first().click()
  await first.page.keyboard.press('Home')
  const typing = first.page.keyboard.type(story, { delay: 60 })
  await first.page.evaluate('sync.forceSync()')
  await typing
  await bothShow(async (page) => {
    const shown = await text(page).innerText()
    for (const words of [`${story}Up at six.`, 'Ana found the boat.']) expect(shown).toContain(words)
  })
})

test('a day finished while both are open is analysed once, and remembered alike', async () => {
  const day = '2026-03-01'
  for (const { page } of [first, second]) await page.evaluate(`location.hash = '#/journal?date=${day}'`)
  for (const { page } of [second, first]) await text(page).click()
  await first.page.keyboard.type('My sister Ana called. She has found a flat by the sea.')
  await first.page.getByRole('button', { name: 'More page actions' }).click()
  await first.page.getByRole('menuitem', { name: 'Finish entry' }).click()
  await first.page.getByRole('alertdialog').getByRole('button', { name: 'Finish entry' }).click()

  const momentsOn = (page: Page) =>
    page.evaluate<string[]>(`(async () => {
      const entry = await database.entries.getByDate('${day}')
      const [analysis] = await database.entryAnalysis.getByEntryIds([entry?.id ?? ''])
      if (analysis?.status !== 'done') return []
      return (await database.moments.getByEntryId(entry.id)).map(({ id, content }) => id + content)
    })()`)
  await bothShow(async (page) => {
    const moments = await momentsOn(page)
    expect(moments.filter((moment) => moment.includes('a flat by the sea'))).toHaveLength(1)
    expect(moments).toEqual(await momentsOn(first.page))
  })
  const extractions = (await readAiRequests()).filter(({ kind }) => kind === 'entry_extraction')
  expect(extractions.filter(({ body }) => JSON.stringify(body).includes('a flat by the sea'))).toHaveLength(1)
})

test('a journal that has to be restored from the backend comes back whole, with its photo', async () => {
  const { userId } = await second.page.evaluate<{ userId: string }>(
    'appState.getState().then(({ user }) => ({ userId: user.id }))',
  )
  await second.quit()
  // What an earlier start leaves that could not use the journal's file any more.
  const marker = { version: 1, userId, createdAt: new Date().toISOString() }
  writeFileSync(join(second.home, '.config/orvale-local-dev/database-recovery.json'), JSON.stringify(marker))
  await second.start()
  await unlock(second.page)
  await second.page.getByRole('heading', { name: 'Ada' }).waitFor()
  await second.page.evaluate(`location.hash = '#/journal'`)
  await text(second.page).waitFor()
  expect(await text(second.page).innerText()).toContain('Up at six.')
  await expect.poll(() => text(second.page).locator('img').getAttribute('src')).toMatch(/^blob:/)
})

test('the backend has kept none of these words in the clear', () => {
  const folder = join(first.home, '.local/share/orvale-local-backend')
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const contents = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name)))
  expect(contents.some((content) => content.includes('OV2:'))).toBe(true)
  for (const words of ['Up at six', 'Ana drove', 'Rain on the']) {
    expect(contents.some((content) => content.includes(words))).toBe(false)
  }
})
