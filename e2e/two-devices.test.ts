/** Tests one journal on two devices, which are not always online. */

import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { newEmail, readAiRequests, setBackendSwitches, startApplicationForTests } from './application.ts'
import { openNewJournal, signInOnPage, submitEncryptionPassword } from './new-journal.ts'
import { pasteFilesAndTexts } from './paste.ts'

const firstDevice = startApplicationForTests()
const secondDevice = startApplicationForTests()

const editor = (page: Page) => page.locator('.bn-editor')
const getAvailability = (page: Page) =>
  page.evaluate<string>('appState.getState().then((now) => now.availabilityReason)')

async function appendText(page: Page, words: string) {
  await editor(page).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(words)
}

/**
 * Repeats a check on both devices until it succeeds. Synchronises both before each attempt, because they could take up
 * to a minute to do this by themselves.
 */
async function expectOnBothDevices(check: (page: Page) => Promise<void>) {
  for (const { page } of [firstDevice, secondDevice]) {
    await vi.waitFor(
      async () => {
        for (const device of [firstDevice, secondDevice]) await device.page.evaluate('sync.forceSync()')
        await check(page)
      },
      { timeout: 60_000, interval: 500 },
    )
  }
}

test('text from one device appears on the other, where the same page is open', async () => {
  const email = newEmail()
  await openNewJournal(firstDevice.page, { email })
  await firstDevice.page.locator('.bn-editor:focus').waitFor()
  await firstDevice.page.keyboard.type('Up at six.')
  await secondDevice.page.getByRole('link', { name: /sign in/i }).click()
  await signInOnPage(secondDevice.page, email)
  await submitEncryptionPassword(secondDevice.page)
  await secondDevice.page.getByRole('heading', { name: 'Ada' }).waitFor()
  await secondDevice.page.evaluate(`location.hash = '#/journal'`)
  await editor(secondDevice.page).waitFor()
  await expectOnBothDevices(async (page) => expect(await editor(page).innerText()).toContain('Up at six.'))
})

test('text and an image that were added offline on both devices are merged', async () => {
  await setBackendSwitches({ unreachable: true })
  for (const { page } of [firstDevice, secondDevice])
    await expect.poll(() => getAvailability(page), { timeout: 60_000 }).not.toBe('ok')
  await appendText(firstDevice.page, ' Rain on the ridge.')
  await appendText(secondDevice.page, ' Ana drove.')
  await secondDevice.page.keyboard.press('Enter')
  await pasteFilesAndTexts(secondDevice.page, ['image'])
  await appendText(secondDevice.page, 'From the car.')
  await secondDevice.page.waitForTimeout(1000)
  await setBackendSwitches({ unreachable: false })
  await expectOnBothDevices(async (page) => {
    const shown = await editor(page).innerText()
    for (const words of ['Up at six.', 'Rain on the ridge.', 'Ana drove.', 'From the car.'])
      expect(shown).toContain(words)
    // `count` doesn't wait for the image. If the image is missing, the check fails, and is repeated after another sync.
    expect(await editor(page).locator('img[src^="blob:"]').count()).toBe(1)
  })
})

test('text from the other device appears while the user is typing, and no character is lost', async () => {
  const story = 'Then we walked down to the lake, and it took us the whole afternoon to find the boat again. '
  await appendText(secondDevice.page, ' Ana found the boat.')
  await secondDevice.page.waitForTimeout(1000)
  await secondDevice.page.evaluate('sync.forceSync()')
  await editor(firstDevice.page).locator('p').first().click()
  await firstDevice.page.keyboard.press('Home')
  const typing = firstDevice.page.keyboard.type(story, { delay: 60 })
  await firstDevice.page.evaluate('sync.forceSync()')
  await typing
  await expectOnBothDevices(async (page) => {
    const shown = await editor(page).innerText()
    for (const words of [`${story}Up at six.`, 'Ana found the boat.']) expect(shown).toContain(words)
  })
})

test('an entry that is open on both devices is analysed once, and both get the same moments', async () => {
  const day = '2026-03-01'
  for (const { page } of [firstDevice, secondDevice]) await page.evaluate(`location.hash = '#/journal?date=${day}'`)
  for (const { page } of [secondDevice, firstDevice]) await editor(page).click()
  await firstDevice.page.keyboard.type('My sister Ana called. She has found a flat by the sea.')
  await firstDevice.page.getByRole('button', { name: 'More page actions' }).click()
  await firstDevice.page.getByRole('menuitem', { name: 'Finish entry' }).click()
  await firstDevice.page.getByRole('alertdialog').getByRole('button', { name: 'Finish entry' }).click()

  const momentsOn = (page: Page) =>
    page.evaluate<string[]>(`(async () => {
      const entry = await database.entries.getByDate('${day}')
      const [analysis] = await database.entryAnalysis.getByEntryIds([entry?.id ?? ''])
      if (analysis?.status !== 'done') return []
      return (await database.moments.getByEntryId(entry.id)).map(({ id, content }) => id + content)
    })()`)
  await expectOnBothDevices(async (page) => {
    const moments = await momentsOn(page)
    expect(moments.filter((moment) => moment.includes('a flat by the sea'))).toHaveLength(1)
    expect(moments).toEqual(await momentsOn(firstDevice.page))
  })
  const extractions = (await readAiRequests()).filter(({ kind }) => kind === 'entry_extraction')
  expect(extractions.filter(({ body }) => JSON.stringify(body).includes('a flat by the sea'))).toHaveLength(1)
})

test('a journal can be restored from the backend, with its image', async () => {
  const { userId } = await secondDevice.page.evaluate<{ userId: string }>(
    'appState.getState().then(({ user }) => ({ userId: user.id }))',
  )
  await secondDevice.quit()
  // The program writes this file if it can't open the database any more. The next start then restores the journal.
  const marker = { version: 1, userId, createdAt: new Date().toISOString() }
  writeFileSync(join(secondDevice.home, '.config/orvale-local-dev/database-recovery.json'), JSON.stringify(marker))
  await secondDevice.start()
  await submitEncryptionPassword(secondDevice.page)
  await secondDevice.page.getByRole('heading', { name: 'Ada' }).waitFor()
  await secondDevice.page.evaluate(`location.hash = '#/journal'`)
  await editor(secondDevice.page).waitFor()
  expect(await editor(secondDevice.page).innerText()).toContain('Up at six.')
  await expect.poll(() => editor(secondDevice.page).locator('img').getAttribute('src')).toMatch(/^blob:/)
})

test('the backend stores no readable text of the journal', () => {
  const folder = join(firstDevice.home, '.local/share/orvale-local-backend')
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const contents = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name)))
  expect(contents.some((content) => content.includes('OV2:'))).toBe(true)
  for (const words of ['Up at six', 'Ana drove', 'Rain on the']) {
    expect(contents.some((content) => content.includes(words))).toBe(false)
  }
})
