/** Tests the settings: the user's name, the export, the recovery key, and deleting the account. */

import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { newEmail, startApplicationForTests } from './application.ts'
import { openNewJournal } from './new-journal.ts'

// Replaces `zenity`, the program that shows the save dialog on Linux. The replacement prints the path that is stored in
// `chosenPathFile`, or cancels if there is no such file.
const fakeDesktop = mkdtempSync(join(tmpdir(), 'orvale-desktop-'))
const chosenPathFile = join(fakeDesktop, 'answer')
writeFileSync(join(fakeDesktop, 'zenity'), `#!/bin/sh\ncat ${chosenPathFile} || exit 1\n`)
chmodSync(join(fakeDesktop, 'zenity'), 0o700)
process.env.PATH = `${fakeDesktop}:${process.env.PATH}`
delete process.env.DBUS_SESSION_BUS_ADDRESS
afterAll(() => rmSync(fakeDesktop, { recursive: true }))

const orvale = startApplicationForTests()

const button = (name: string) => orvale.page.getByRole('button', { name, exact: true })
const field = (name: string) => orvale.page.getByLabel(name, { exact: true })
const waitForText = (text: string | RegExp) => orvale.page.getByText(text).first().waitFor()
const press = (key: string) => orvale.page.keyboard.press(key)

async function openSection(name: string): Promise<void> {
  await orvale.page.getByRole('link', { name: 'Settings' }).click()
  await orvale.page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name }).click()
}

test('a new name is saved if the settings are closed right after typing it', async () => {
  await openNewJournal(orvale.page, { email: newEmail() })
  await openSection('General')
  await field('Display name').fill('Mira')
  await press('Escape')
  await orvale.page.getByRole('link', { name: 'Home' }).click()
  await orvale.page.getByRole('heading', { name: /, Mira$/ }).waitFor()
})

test('the journal is exported to the chosen path, or not at all if the dialog is cancelled', async () => {
  const content = JSON.stringify([{ type: 'paragraph', content: [{ type: 'text', text: 'Up at six.', styles: {} }] }])
  await orvale.page.evaluate(
    `database.entries.upsert({ entry_date: '2026-01-02', updated_at: null, content: ${JSON.stringify(content)} })`,
  )
  await openSection('Data')
  await button('Export Markdown ZIP').click()
  await waitForText('Preparing your journal archive...')
  await orvale.page.getByText('Preparing your journal archive...').waitFor({ state: 'detached' })
  await button('Export Markdown ZIP').waitFor()

  const archive = join(fakeDesktop, 'mine.zip')
  writeFileSync(chosenPathFile, archive)
  await button('Export Markdown ZIP').click()
  await waitForText('Saved mine.zip with 1 entry.')
  expect(statSync(archive).size).toBeGreaterThan(100)
  await press('Escape')
})

test('a new recovery phrase stays visible until it is confirmed, and can reset the password', async () => {
  await openSection('Security')
  await button('Generate').click()
  await button('Generate Phrase').click()
  const words = orvale.page.getByRole('list', { name: 'Recovery key' }).getByRole('listitem')
  await words.first().waitFor()
  const wordsWithNumbers = await words.allInnerTexts()
  const phrase = wordsWithNumbers.map((word) => word.replace(/[\d\s.]/g, '')).join(' ')
  await press('Escape')
  await press('Control+,')
  await orvale.page.evaluate('history.back()')
  await orvale.page.waitForTimeout(300)
  expect(await words.count()).toBe(24)
  await orvale.page.getByRole('checkbox').click()
  await button('Done').click()
  await button('Regenerate').waitFor()

  execFileSync('npm', ['run', 'notes'])
  await orvale.page.evaluate(moveClockAhead)
  await button('Lock journal').click()
  await button('Use your recovery key').click()
  await field('Recovery key').fill(phrase)
  await button('Continue').click()
  await field('New password').fill('thistle lantern')
  await field('Confirm new password').fill('thistle lantern')
  await button('Reset password and unlock').click()
})

/**
 * Sets the page's clock 13 hours ahead, so that the page shows the reminder of unfinished entries. Runs in the page.
 */
function moveClockAhead() {
  const RealDate = Date
  const LaterDate = class extends RealDate {
    constructor(...args: []) {
      const later = RealDate.now() + 13 * 60 * 60 * 1000
      super(...((args.length > 0 ? args : [later]) as []))
    }
  }
  Object.assign(globalThis, { Date: LaterDate })
}

const releaseNotes = () => orvale.page.getByRole('dialog', { name: "What's new?" })

test('release notes appear only once, and after the reminder of unfinished entries', async () => {
  await waitForText('You have an unfinished entry')
  await orvale.page.waitForTimeout(500)
  expect(await releaseNotes().count()).toBe(0)
  await button('Dismiss unfinished entries reminder').click()
  await releaseNotes()
    .getByRole('img', { name: /A search for Lisbon/ })
    .waitFor()
  await button('Continue').click()
  await releaseNotes().waitFor({ state: 'detached' })

  await orvale.restart()
  await field('Encryption password').fill('thistle lantern')
  await button('Unlock journal').click()
  await orvale.page.getByRole('heading', { name: /, Mira$/ }).waitFor()
  await orvale.page.waitForTimeout(500)
  expect(await releaseNotes().count()).toBe(0)
})

test('deleting the account needs the password, and also deletes the journal', async () => {
  await openSection('Account')
  await button('Delete account').click()
  await field('Type DELETE to continue').fill('delete')
  await button('Continue').click()
  await waitForText('Please type DELETE to continue.')
  await field('Type DELETE to continue').fill('DELETE')
  await button('Continue').click()
  await field('Encryption password').fill('wrong')
  await button('Delete my account').click()
  await waitForText('Incorrect password')

  const journal = join(orvale.home, '.config/orvale-local-dev/data/app.data')
  expect(existsSync(journal)).toBe(true)
  await field('Encryption password').fill('thistle lantern')
  await button('Delete my account').click()
  await orvale.page.getByRole('heading', { name: 'Create your account' }).waitFor()
  expect(existsSync(journal)).toBe(false)
})
