// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { type FakeBackend, installFakeBackend } from '../testing/fake-backend.ts'
import { appStateSnapshot, installFakeBridge } from '../testing/fake-bridge.ts'
import { renderScreen } from '../testing/render-screen.tsx'
import { signUpSchema } from './account-schemas.ts'
import { SignInScreen } from './sign-in-screen.tsx'
import { SignUpScreen } from './sign-up-screen.tsx'

vi.mock('../ui/grainient/grainient.tsx', () => ({ Grainient: () => null }))

let backend: FakeBackend
beforeEach(() => {
  localStorage.clear()
  backend = installFakeBackend()
  installFakeBridge({ 'app-state:get': () => appStateSnapshot('NO_USER') })
})

/** Makes the backend reject all requests to a path with this message. */
function rejectRequests(path: string, status: number, msg: string) {
  const originalFetch = globalThis.fetch
  vi.stubGlobal('fetch', (url: string, init?: RequestInit) =>
    url.includes(path) ? Promise.resolve(Response.json({ msg }, { status })) : originalFetch(url, init),
  )
}

async function signIn(password: string) {
  const screen = renderScreen(<SignInScreen />)
  await screen.type('Email', 'ada@example.com')
  await screen.type('Password', password)
  await screen.press('Sign in', 2)
  return screen
}

test.each([
  [{ email: 'ada' }, { email: 'Please enter a valid email address' }],
  [{ password: '1234567', confirmPassword: '1234567' }, { password: 'Password must be at least 8 characters' }],
  [{ confirmPassword: 'another one' }, { confirmPassword: "Passwords don't match" }],
  [{ confirmPassword: '' }, { confirmPassword: 'Please confirm your password' }],
  [{ password: ' 123456 ', confirmPassword: ' 123456 ' }, {}],
])('signing up with %o shows the errors %o', (change, messages) => {
  const form = { email: 'ada@example.com', password: 'long enough', confirmPassword: 'long enough', ...change }
  const issues = signUpSchema.safeParse(form).error?.issues ?? []
  const firstMessages = Object.fromEntries(issues.map(({ path, message }) => [path[0], message]).reverse())
  expect(firstMessages).toEqual(messages)
})

test('signs in only once if the button is pressed twice, and reports a wrong password', async () => {
  const screen = await signIn('wrong')
  await screen.waitForText('Invalid login credentials')
  expect(backend.requests).toEqual(['POST /auth/v1/token?grant_type=password'])
})

test('shows the message of the backend after too many attempts', async () => {
  rejectRequests('/signup', 429, 'For security purposes, you can only request this after 45 seconds.')
  const screen = renderScreen(<SignUpScreen />)
  await screen.type('Email', 'ada@example.com')
  await screen.type('Password', 'long enough')
  await screen.type('Confirm Password', 'long enough')
  await screen.press('Create account')
  await screen.waitForText('you can only request this after 45 seconds')
})

test('sends the confirmation email again if the address was never confirmed, and keeps the typed text', async () => {
  rejectRequests('grant_type=password', 400, 'Sign-in failed: EMAIL NOT CONFIRMED')
  const screen = await signIn('right password')
  await screen.waitForText('Check your email')
  await vi.waitFor(() => expect(backend.requests.join()).toContain('POST /auth/v1/resend'))
  await screen.press('Back to sign in')
  expect((await screen.field('Email')).value).toBe('ada@example.com')
  screen.expectNoText('NOT CONFIRMED')
})
