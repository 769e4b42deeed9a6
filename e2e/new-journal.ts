import type { Page } from 'playwright-core'

/** The password that encrypts the journal. The account has another one. */
export const PASSWORD = 'the ridge before work'
const ACCOUNT_PASSWORD = 'bramble kettle'
const DEFAULT_EMAIL = 'ada@example.com'

/** How a test operates the window, for example with the mouse or only with the keyboard. */
export interface InputMethod {
  type(label: string, text: string): Promise<void>
  press(role: 'button' | 'link' | 'checkbox', name: string | RegExp): Promise<void>
}

const createMouseInput = (page: Page): InputMethod => ({
  type: (label, text) => page.getByLabel(label, { exact: true }).fill(text),
  press: (role, name) => page.getByRole(role, { name, exact: true }).click(),
})

/** Creates an account and a journal, and opens today's entry. */
export async function openNewJournal(
  page: Page,
  {
    email = DEFAULT_EMAIL,
    input = createMouseInput(page),
    handleRecoveryOffer = () => input.press('button', 'I’ll do this later'),
  }: {
    email?: string
    input?: InputMethod
    /** Called when the page offers a recovery key. By default, the user declines the offer. */
    handleRecoveryOffer?: () => Promise<void>
  } = {},
): Promise<void> {
  const { type, press } = input
  await createAccount(email, input)

  await type('Encryption password', PASSWORD)
  await type('Confirm encryption password', PASSWORD)
  await press('button', 'Continue')
  await handleRecoveryOffer()
  await type('Name or nickname (optional)', 'Ada')
  await press('button', 'Continue')
  await press('button', 'No thanks')
  await press('button', 'Start writing')
}

/** Creates an account. The page then shows the first step of creating a journal. */
export async function createAccount(email: string, { type, press }: InputMethod): Promise<void> {
  await type('Email', email)
  await type('Password', ACCOUNT_PASSWORD)
  await type('Confirm Password', ACCOUNT_PASSWORD)
  await press('button', 'Create account')
}

export async function signInOnPage(
  page: Page,
  email = DEFAULT_EMAIL,
  { type, press }: InputMethod = createMouseInput(page),
): Promise<void> {
  await type('Email', email)
  await type('Password', ACCOUNT_PASSWORD)
  await press('button', 'Sign in')
}

export async function submitEncryptionPassword(page: Page): Promise<void> {
  await page.getByLabel('Encryption password', { exact: true }).fill(PASSWORD)
  await page.getByRole('button', { name: 'Unlock journal' }).click()
}
