// @vitest-environment happy-dom
import { createMemoryHistory, createRootRoute, createRouter } from '@tanstack/react-router'
import { beforeEach, expect, test } from 'vitest'
import type { AppStateKind } from '#shared/app-state.ts'
import { createAccessToken, createRefreshToken, fakeUserId, installFakeBackend } from '../../testing/fake-backend.ts'
import { appStateSnapshot, type FakeBridge, installFakeBridge } from '../../testing/fake-bridge.ts'
import { getBackendClient } from './backend-client.ts'
import { handleAuthDeepLink } from './deep-links.tsx'

const ada = fakeUserId('ada@example.com')
const eve = fakeUserId('eve@example.com')

beforeEach(() => {
  localStorage.clear()
  installFakeBackend()
})

/** Opens a device on which Ada is signed in and has a journal. In the state 'NO_USER', it has neither. */
async function openDevice(appState: AppStateKind) {
  const owner = appState === 'NO_USER' ? null : { id: ada, email: 'ada@example.com' }
  const bridge = installFakeBridge({
    'app-state:get': () => appStateSnapshot(appState, { user: owner }),
    'user-cache:exists': () => owner !== null,
  })
  if (owner) await getBackendClient().signInWithPassword({ email: owner.email, password: 'right password' })
  const router = createRouter({ routeTree: createRootRoute(), history: createMemoryHistory() })
  return { bridge, follow: (link: string) => handleAuthDeepLink(link, router), router }
}

const signedInUserId = async () => (await getBackendClient().getSession()).data.session?.user.id ?? null
const changingRequests = (bridge: FakeBridge) =>
  bridge.calls.map(([channel]) => channel).filter((channel) => /clear|restore|onboarding:start/.test(channel))

const linkWith = (access_token: string, refresh_token: string, separator = '?') =>
  `orvale://auth${separator}${new URLSearchParams({ access_token, refresh_token })}`

test.each([
  ["another account's tokens", linkWith(createAccessToken(eve), createRefreshToken(eve))],
  ["another account's tokens in the fragment", linkWith(createAccessToken(eve), createRefreshToken(eve), '#')],
  [
    "an expired token of the owner and another account's refresh token",
    linkWith(createAccessToken(ada, { lifetime: -9, genuine: false }), createRefreshToken(eve)),
  ],
  ['a forged token of the owner', linkWith(createAccessToken(ada, { genuine: false }), createRefreshToken(eve))],
  ['invalid tokens', linkWith('x', 'y')],
  [
    'the code of a sign-in that was not started on this device',
    `orvale://auth?code=${encodeURIComponent(`code ${eve}`)}`,
  ],
  ['no valid URL', 'orvale'],
])('ignores a link with %s if the device has a journal', async (_case, link) => {
  for (const appState of ['APP_UNLOCKED', 'APP_LOCKED'] as const) {
    const { bridge, follow } = await openDevice(appState)
    await follow(link)
    expect([await signedInUserId(), changingRequests(bridge)]).toEqual([ada, []])
  }
})

test('signs in with the tokens of a link and downloads the keys if the device has no journal', async () => {
  const { bridge, follow } = await openDevice('NO_USER')
  await follow(linkWith(createAccessToken(eve), createRefreshToken(eve), '#'))
  expect([await signedInUserId(), changingRequests(bridge)]).toEqual([eve, ['crypto:restoreCacheFromRemote']])
})

test('keeps a signed-in user who has no journal yet, whatever account the link has', async () => {
  const { bridge, follow } = await openDevice('NO_USER')
  await getBackendClient().signInWithPassword({ email: 'ada@example.com', password: 'right password' })
  await follow(linkWith(createAccessToken(eve), createRefreshToken(eve)))
  expect([await signedInUserId(), changingRequests(bridge)]).toEqual([ada, []])
})

test('signs out an account that does not own the journal, and keeps the journal', async () => {
  const { bridge, follow } = await openDevice('APP_LOCKED')
  await getBackendClient().signInWithOAuth({ provider: 'google', options: { skipBrowserRedirect: true } })
  await follow(`orvale://auth?code=${encodeURIComponent(`code ${eve}`)}`)
  expect([await signedInUserId(), changingRequests(bridge)]).toEqual([null, []])
})

test.each([
  ['orvale://a', '/home'],
  ['orvale://a?next=/journal%3Fdate%3D2024-05-01', '/journal?date=2024-05-01'],
  ['orvale://a?next=https://evil.example/', '/home'],
  ['orvale://a?next=//evil.example/', '/home'],
  ['orvale://a?next=javascript:alert(1)', '/home'],
])('the link %s opens %s', async (link, path) => {
  const { follow, router } = await openDevice('APP_UNLOCKED')
  await follow(link)
  expect(router.history.location.href).toBe(path)
})
