/** The first day with Orvale, and the way back in: once with the mouse, once without touching it. */

import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { newEmail, turnBackendSwitch, useApplication } from './application.ts'
import { createAccount, type Hands, openNewJournal, PASSWORD } from './new-journal.ts'

const orvale = useApplication()

const mouse = (page: Page): Hands => ({
  async type(label, text) {
    await page.getByLabel(label, { exact: true }).click()
    await page.keyboard.type(text)
  },
  press: (role, name) => page.getByRole(role, { name, exact: true }).click(),
})

const keyboard = (page: Page): Hands => ({
  async type(label, text) {
    await tabTo(page, page.getByLabel(label, { exact: true }))
    await page.keyboard.type(text)
  },
  async press(role, name) {
    await tabTo(page, page.getByRole(role, { name, exact: true }))
    await page.keyboard.press(role === 'checkbox' ? 'Space' : 'Enter')
  },
})

/** Fails for what no number of Tabs reaches, and for what does not show that it is reached. */
async function tabTo(page: Page, target: Locator): Promise<void> {
  await target.waitFor()
  for (let tabs = 0; tabs < 30; tabs++) {
    const focus = await target.evaluate((element) => {
      const { activeElement, defaultView } = element.ownerDocument
      return element === activeElement ? defaultView?.getComputedStyle(element).outlineStyle : null
    })
    if (focus !== null) return expect(focus).not.toBe('none')
    await page.keyboard.press('Tab')
  }
  throw new Error(`The Tab key does not reach ${target}`)
}

const heading = (name: string) => orvale.page.getByRole('heading', { name, exact: true }).waitFor()
const appState = () => orvale.page.evaluate<string>('appState.getState().then((now) => now.appState)')
const journalIsOpen = () => expect.poll(appState).toBe('APP_UNLOCKED')

async function readRecoveryWords(): Promise<string> {
  const words = await orvale.page.getByRole('list', { name: 'Recovery key' }).getByRole('listitem').allInnerTexts()
  return words.map((word) => word.replace(/[\d\s]/g, '')).join(' ')
}

/** Leaves the device to the next user. */
async function signOut({ press }: Hands): Promise<void> {
  await press('button', 'Sign out')
  await orvale.page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click()
  await expect.poll(appState).toBe('NO_USER')
}

test.each([
  ['mouse', mouse],
  ['keyboard', keyboard],
])('a new user starts a journal by %s, comes back, and recovers it with the phrase', async (_case, handsOn) => {
  let hands = handsOn(orvale.page)
  let phrase = ''

  await heading('Create your account')
  await openNewJournal(orvale.page, {
    email: newEmail(),
    hands,
    async secure() {
      await hands.press('button', 'Create recovery key')
      await heading('Save your recovery key')
      phrase = await readRecoveryWords()
      await hands.press('checkbox', /I have saved these words/)
      await hands.press('button', 'Continue')
    },
  })
  await journalIsOpen()
  expect(orvale.page.url()).toContain('#/journal')

  await orvale.restart()
  hands = handsOn(orvale.page)
  await hands.type('Encryption password', 'wrong')
  await hands.press('button', 'Unlock journal')
  await orvale.page.getByText('Incorrect password').waitFor()
  await orvale.page.getByLabel('Encryption password', { exact: true }).fill('')
  await hands.type('Encryption password', PASSWORD)
  await hands.press('button', 'Unlock journal')
  await journalIsOpen()

  await orvale.restart()
  hands = handsOn(orvale.page)
  await hands.press('button', 'Use your recovery key')
  await hands.type('Recovery key', phrase)
  await hands.press('button', 'Continue')
  await hands.type('New password', 'thistle lantern')
  await hands.type('Confirm new password', 'thistle lantern')
  await hands.press('button', 'Reset password and unlock')
  await journalIsOpen()

  await orvale.restart()
  await signOut(handsOn(orvale.page))
})

test('the recovery words outlast the connection, and the first steps end without it', async () => {
  const hands = mouse(orvale.page)
  await heading('Create your account')
  await openNewJournal(orvale.page, {
    email: newEmail(),
    hands,
    async secure() {
      await hands.press('button', 'Create recovery key')
      await heading('Save your recovery key')
      const phrase = await readRecoveryWords()
      await turnBackendSwitch({ unreachable: true })
      await orvale.page.evaluate('appState.refreshServiceStatus()')
      await hands.press('checkbox', /I have saved these words/)
      expect(await readRecoveryWords()).toBe(phrase)
      await hands.press('button', 'Continue')
    },
  })
  await journalIsOpen()
  await turnBackendSwitch({ unreachable: false })
  await orvale.restart()
  await signOut(mouse(orvale.page))
})

test('whoever signed in with the wrong account leaves before the first step', async () => {
  const hands = mouse(orvale.page)
  await heading('Create your account')
  await createAccount(newEmail(), hands)
  await heading('Protect your journal')
  await signOut(hands)
  await heading('Create your account')
})
