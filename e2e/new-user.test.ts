/** The first day with Orvale, and the way back in: once with the mouse, once without touching it. */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { linkInMail, newEmail, useApplication } from './application.ts'

const orvale = useApplication()

interface Hands {
  type(label: string, text: string): Promise<void>
  press(role: 'button' | 'link' | 'checkbox', name: string | RegExp): Promise<void>
}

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
const journalIsOpen = () => expect.poll(appState, { timeout: 15_000 }).toBe('APP_UNLOCKED')

test.each([
  ['mouse', mouse],
  ['keyboard', keyboard],
])('a new user starts a journal by %s, comes back, and recovers it with the phrase', async (_case, handsOn) => {
  const email = newEmail()
  let hands = handsOn(orvale.page)

  await heading('Create your account')
  await hands.type('Email', email)
  await hands.type('Password', 'account password')
  await hands.type('Confirm Password', 'account password')
  await hands.press('button', 'Create account')
  await heading('Check your email')
  await fetch(await linkInMail(email))

  await hands.press('link', 'Go to sign in')
  await hands.type('Email', email)
  await hands.type('Password', 'account password')
  await hands.press('button', 'Sign in')

  await heading('Protect your journal')
  await hands.type('Encryption password', 'bramble kettle')
  await hands.type('Confirm encryption password', 'bramble kettle')
  await hands.press('button', 'Continue')

  await hands.press('button', 'Create recovery key')
  await heading('Save your recovery key')
  const words = await orvale.page.getByRole('list', { name: 'Recovery key' }).getByRole('listitem').allInnerTexts()
  const phrase = words.map((word) => word.replace(/[\d\s]/g, '')).join(' ')
  await hands.press('checkbox', /I have saved these words/)
  await hands.press('button', 'Continue')

  await hands.type('Name or nickname (optional)', 'Ada')
  await hands.press('button', 'Continue')
  await hands.press('button', 'No thanks')
  await hands.press('button', 'Start writing')
  await journalIsOpen()
  expect(orvale.page.url()).toContain('#/journal')

  await orvale.restart()
  hands = handsOn(orvale.page)
  await hands.type('Encryption password', 'wrong')
  await hands.press('button', 'Unlock journal')
  await orvale.page.getByText('Incorrect password').waitFor()
  await orvale.page.getByLabel('Encryption password', { exact: true }).fill('')
  await hands.type('Encryption password', 'bramble kettle')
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

  // Leaves the device to the next new user.
  await orvale.restart()
  hands = handsOn(orvale.page)
  await hands.press('button', 'Sign out')
  await orvale.page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click()
  await heading('Create your account')
})
