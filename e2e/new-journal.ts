import type { Page } from 'playwright-core'

/** Of the journal, not of the account. */
export const PASSWORD = 'the ridge before work'
const ACCOUNT_PASSWORD = 'bramble kettle'
const ADDRESS = 'ada@example.com'

/** How someone uses the window. */
export interface Hands {
  type(label: string, text: string): Promise<void>
  press(role: 'button' | 'link' | 'checkbox', name: string | RegExp): Promise<void>
}

const quickHands = (page: Page): Hands => ({
  type: (label, text) => page.getByLabel(label, { exact: true }).fill(text),
  press: (role, name) => page.getByRole(role, { name, exact: true }).click(),
})

/** Takes a new user from the first screen to today's page. */
export async function openNewJournal(
  page: Page,
  {
    email = ADDRESS,
    hands = quickHands(page),
    secure = () => hands.press('button', 'I’ll do this later'),
  }: {
    email?: string
    hands?: Hands
    /** What the user does when offered a recovery key. */
    secure?: () => Promise<void>
  } = {},
): Promise<void> {
  const { type, press } = hands
  await createAccount(email, hands)

  await type('Encryption password', PASSWORD)
  await type('Confirm encryption password', PASSWORD)
  await press('button', 'Continue')
  await secure()
  await type('Name or nickname (optional)', 'Ada')
  await press('button', 'Continue')
  await press('button', 'No thanks')
  await press('button', 'Start writing')
}

/** Up to the first step of the journal. */
export async function createAccount(email: string, { type, press }: Hands): Promise<void> {
  await type('Email', email)
  await type('Password', ACCOUNT_PASSWORD)
  await type('Confirm Password', ACCOUNT_PASSWORD)
  await press('button', 'Create account')
}

export async function signIn(page: Page, email = ADDRESS, { type, press }: Hands = quickHands(page)): Promise<void> {
  await type('Email', email)
  await type('Password', ACCOUNT_PASSWORD)
  await press('button', 'Sign in')
}

export async function unlock(page: Page): Promise<void> {
  await page.getByLabel('Encryption password', { exact: true }).fill(PASSWORD)
  await page.getByRole('button', { name: 'Unlock journal' }).click()
}
