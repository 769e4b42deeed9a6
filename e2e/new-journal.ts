import type { Page } from 'playwright-core'
import { linkInMail } from './application.ts'

export const PASSWORD = 'the ridge before work'

/** Takes a new user from the first screen to today's page. */
export async function openNewJournal(page: Page, email = 'ada@example.com'): Promise<void> {
  const fill = (label: string, text: string) => page.getByLabel(label, { exact: true }).fill(text)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()

  await fill('Email', email)
  await fill('Password', PASSWORD)
  await fill('Confirm Password', PASSWORD)
  await press('Create account')
  await fetch(await linkInMail(email))

  await page.getByRole('link', { name: 'Go to sign in' }).click()
  await fill('Email', email)
  await fill('Password', PASSWORD)
  await press('Sign in')

  await fill('Encryption password', PASSWORD)
  await fill('Confirm encryption password', PASSWORD)
  await press('Continue')
  await press('I’ll do this later')
  await page.getByPlaceholder('Your name').fill('Ada')
  await press('Continue')
  await press('No thanks')
  await press('Start writing')
}

export async function unlock(page: Page): Promise<void> {
  await page.getByLabel('Encryption password', { exact: true }).fill(PASSWORD)
  await page.getByRole('button', { name: 'Unlock journal' }).click()
}
