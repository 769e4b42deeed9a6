/** One journal on two laptops, which are not always online. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { newEmail, turnBackendSwitch, useApplication } from './application.ts'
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
    expect(await text(page).locator('img').getAttribute('src')).toMatch(/^blob:/)
  })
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
