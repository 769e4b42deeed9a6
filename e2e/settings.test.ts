/** Somebody looks after their name, keys and data, and in the end takes everything along. */

import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { newEmail, useApplication } from './application.ts'
import { openNewJournal } from './new-journal.ts'

// A desktop whose save dialog is answered by what lies in a file.
const desktop = mkdtempSync(join(tmpdir(), 'orvale-desktop-'))
const answer = join(desktop, 'answer')
writeFileSync(join(desktop, 'zenity'), `#!/bin/sh\ncat ${answer} || exit 1\n`)
chmodSync(join(desktop, 'zenity'), 0o700)
process.env.PATH = `${desktop}:${process.env.PATH}`
delete process.env.DBUS_SESSION_BUS_ADDRESS
afterAll(() => rmSync(desktop, { recursive: true }))

const orvale = useApplication()

const button = (name: string) => orvale.page.getByRole('button', { name, exact: true })
const field = (name: string) => orvale.page.getByLabel(name, { exact: true })
const reads = (text: string | RegExp) => orvale.page.getByText(text).first().waitFor()
const press = (key: string) => orvale.page.keyboard.press(key)

async function openSection(name: string): Promise<void> {
  await orvale.page.getByRole('link', { name: 'Settings' }).click()
  await orvale.page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name }).click()
}

test('a name typed as one leaves the settings greets', async () => {
  await openNewJournal(orvale.page, { email: newEmail() })
  await openSection('General')
  await field('Display name').fill('Mira')
  await press('Escape')
  await orvale.page.getByRole('link', { name: 'Home' }).click()
  await orvale.page.getByRole('heading', { name: /, Mira$/ }).waitFor()
})

test('the journal is exported where one wants it, or not at all', async () => {
  const content = JSON.stringify([{ type: 'paragraph', content: [{ type: 'text', text: 'Up at six.', styles: {} }] }])
  await orvale.page.evaluate(
    `database.entries.upsert({ entry_date: '2026-01-02', updated_at: null, content: ${JSON.stringify(content)} })`,
  )
  await openSection('Data')
  await button('Export Markdown ZIP').click()
  await reads('Preparing your journal archive...')
  await orvale.page.getByText('Preparing your journal archive...').waitFor({ state: 'detached' })
  await button('Export Markdown ZIP').waitFor()

  const archive = join(desktop, 'mine.zip')
  writeFileSync(answer, archive)
  await button('Export Markdown ZIP').click()
  await reads('Saved mine.zip with 1 entry.')
  expect(statSync(archive).size).toBeGreaterThan(100)
  await press('Escape')
})

test('a new phrase stays until it is written down, and opens the locked journal with a new password', async () => {
  await openSection('Security')
  await button('Generate').click()
  await button('Generate Phrase').click()
  const words = orvale.page.getByRole('list', { name: 'Recovery key' }).getByRole('listitem')
  const phrase = (
    await words
      .first()
      .waitFor()
      .then(() => words.allInnerTexts())
  )
    .map((word) => word.replace(/[\d\s.]/g, ''))
    .join(' ')
  await press('Escape')
  await press('Control+,')
  await orvale.page.evaluate('history.back()')
  await orvale.page.waitForTimeout(300)
  expect(await words.count()).toBe(24)
  await orvale.page.getByRole('checkbox').click()
  await button('Done').click()
  await button('Regenerate').waitFor()

  execFileSync('npm', ['run', 'notes'])
  await orvale.page.evaluate(letHalfADayPass)
  await button('Lock journal').click()
  await button('Use your recovery key').click()
  await field('Recovery key').fill(phrase)
  await button('Continue').click()
  await field('New password').fill('thistle lantern')
  await field('Confirm new password').fill('thistle lantern')
  await button('Reset password and unlock').click()
})

/** Runs in the page, where a draft of an earlier day then counts as forgotten. */
function letHalfADayPass() {
  const RealDate = Date
  const LaterDate = class extends RealDate {
    constructor(...given: []) {
      super(...((given.length > 0 ? given : [RealDate.now() + 13 * 3_600_000]) as []))
    }
  }
  Object.assign(globalThis, { Date: LaterDate })
}

const notes = () => orvale.page.getByRole('dialog', { name: "What's new?" })

test('what is new waits for the reminder of unfinished days, and comes once', async () => {
  await reads('You have an unfinished entry')
  await orvale.page.waitForTimeout(500)
  expect(await notes().count()).toBe(0)
  await button('Dismiss unfinished entries reminder').click()
  await notes()
    .getByRole('img', { name: /A search for Lisbon/ })
    .waitFor()
  await button('Continue').click()
  await notes().waitFor({ state: 'detached' })

  await orvale.restart()
  await field('Encryption password').fill('thistle lantern')
  await button('Unlock journal').click()
  await orvale.page.getByRole('heading', { name: /, Mira$/ }).waitFor()
  await orvale.page.waitForTimeout(500)
  expect(await notes().count()).toBe(0)
})

test('an account is deleted by its owner alone, and takes the journal along', async () => {
  await openSection('Account')
  await button('Delete account').click()
  await field('Type DELETE to continue').fill('delete')
  await button('Continue').click()
  await reads('Please type DELETE to continue.')
  await field('Type DELETE to continue').fill('DELETE')
  await button('Continue').click()
  await field('Encryption password').fill('wrong')
  await button('Delete my account').click()
  await reads('Incorrect password')

  const journal = join(orvale.home, '.config/orvale-local-dev/data/app.data')
  expect(existsSync(journal)).toBe(true)
  await field('Encryption password').fill('thistle lantern')
  await button('Delete my account').click()
  await orvale.page.getByRole('heading', { name: 'Create your account' }).waitFor()
  expect(existsSync(journal)).toBe(false)
})
