/**
 * Tests how a new user creates, unlocks and recovers a journal, once with the mouse and once only with the keyboard.
 */

import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { newEmail, setBackendSwitches, startApplicationForTests } from './application.ts'
import { createAccount, type InputMethod, openNewJournal, PASSWORD } from './new-journal.ts'

const orvale = startApplicationForTests()

const useMouse = (page: Page): InputMethod => ({
  async type(label, text) {
    await page.getByLabel(label, { exact: true }).click()
    await page.keyboard.type(text)
  },
  press: (role, name) => page.getByRole(role, { name, exact: true }).click(),
})

const useKeyboard = (page: Page): InputMethod => ({
  async type(label, text) {
    await tabTo(page, page.getByLabel(label, { exact: true }))
    await page.keyboard.type(text)
  },
  async press(role, name) {
    await tabTo(page, page.getByRole(role, { name, exact: true }))
    await page.keyboard.press(role === 'checkbox' ? 'Space' : 'Enter')
  },
})

/**
 * Presses Tab until an element has the focus. Fails if it can't be reached, or if it doesn't show that it has the
 * focus.
 */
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

const waitForHeading = (name: string) => orvale.page.getByRole('heading', { name, exact: true }).waitFor()
const getAppState = () => orvale.page.evaluate<string>('appState.getState().then((now) => now.appState)')
const waitForOpenJournal = () => expect.poll(getAppState).toBe('APP_UNLOCKED')

async function readRecoveryPhrase(): Promise<string> {
  const words = await orvale.page.getByRole('list', { name: 'Recovery key' }).getByRole('listitem').allInnerTexts()
  return words.map((word) => word.replace(/[\d\s]/g, '')).join(' ')
}

/** Signs out, so that the next test begins without a user. */
async function signOut({ press }: InputMethod): Promise<void> {
  await press('button', 'Sign out')
  await orvale.page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click()
  await expect.poll(getAppState).toBe('NO_USER')
}

test.each([
  ['mouse', useMouse],
  ['keyboard', useKeyboard],
])('a new user can create, unlock and recover a journal with the %s', async (_case, createInput) => {
  let input = createInput(orvale.page)
  let phrase = ''

  await waitForHeading('Create your account')
  await openNewJournal(orvale.page, {
    email: newEmail(),
    input,
    async handleRecoveryOffer() {
      await input.press('button', 'Create recovery key')
      await waitForHeading('Save your recovery key')
      phrase = await readRecoveryPhrase()
      await input.press('checkbox', /I have saved these words/)
      await input.press('button', 'Continue')
    },
  })
  await waitForOpenJournal()
  expect(orvale.page.url()).toContain('#/journal')

  await orvale.restart()
  input = createInput(orvale.page)
  await input.type('Encryption password', 'wrong')
  await input.press('button', 'Unlock journal')
  await orvale.page.getByText('Incorrect password').waitFor()
  await orvale.page.getByLabel('Encryption password', { exact: true }).fill('')
  await input.type('Encryption password', PASSWORD)
  await input.press('button', 'Unlock journal')
  await waitForOpenJournal()

  await orvale.restart()
  input = createInput(orvale.page)
  await input.press('button', 'Use your recovery key')
  await input.type('Recovery key', phrase)
  await input.press('button', 'Continue')
  await input.type('New password', 'thistle lantern')
  await input.type('Confirm new password', 'thistle lantern')
  await input.press('button', 'Reset password and unlock')
  await waitForOpenJournal()

  await orvale.restart()
  await signOut(createInput(orvale.page))
})

test('the recovery phrase stays visible when the connection is lost, and the first steps work offline', async () => {
  const input = useMouse(orvale.page)
  await waitForHeading('Create your account')
  await openNewJournal(orvale.page, {
    email: newEmail(),
    input,
    async handleRecoveryOffer() {
      await input.press('button', 'Create recovery key')
      await waitForHeading('Save your recovery key')
      const phrase = await readRecoveryPhrase()
      await setBackendSwitches({ unreachable: true })
      await orvale.page.evaluate('appState.refreshServiceStatus()')
      await input.press('checkbox', /I have saved these words/)
      expect(await readRecoveryPhrase()).toBe(phrase)
      await input.press('button', 'Continue')
    },
  })
  await waitForOpenJournal()
  await setBackendSwitches({ unreachable: false })
  await orvale.restart()
  await signOut(useMouse(orvale.page))
})

test('a user who signed in with the wrong account can sign out before creating a journal', async () => {
  const input = useMouse(orvale.page)
  await waitForHeading('Create your account')
  await createAccount(newEmail(), input)
  await waitForHeading('Protect your journal')
  await signOut(input)
  await waitForHeading('Create your account')
})
