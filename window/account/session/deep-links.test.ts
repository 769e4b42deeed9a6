// @vitest-environment happy-dom
import { createMemoryHistory, createRootRoute, createRouter } from '@tanstack/react-router'
import { beforeEach, expect, test } from 'vitest'
import type { AppStateKind } from '#shared/app-state.ts'
import { accessTokenOf, accountId, installFakeBackend, refreshTokenOf } from '../../testing/fake-backend.ts'
import { appStateSnapshot, type FakeBridge, installFakeBridge } from '../../testing/fake-bridge.ts'
import { getBackendClient } from './backend-client.ts'
import { handleAuthDeepLink } from './deep-links.tsx'

const ada = accountId('ada@example.com')
const eve = accountId('eve@example.com')

beforeEach(() => {
  localStorage.clear()
  installFakeBackend()
})

/** A device with Ada's journal, or nobody's, on which Ada is signed in all the same. */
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

const signedIn = async () => (await getBackendClient().getSession()).data.session?.user.id ?? null
const changesOf = (bridge: FakeBridge) =>
  bridge.calls.map(([channel]) => channel).filter((channel) => /clear|restore|onboarding:start/.test(channel))

const linkWith = (access_token: string, refresh_token: string, mark = '?') =>
  `orvale://auth${mark}${new URLSearchParams({ access_token, refresh_token })}`

test.each([
  ["another account's tokens", linkWith(accessTokenOf(eve), refreshTokenOf(eve))],
  ['them in the fragment', linkWith(accessTokenOf(eve), refreshTokenOf(eve), '#')],
  [
    "an expired token in the owner's name beside another's refresh token",
    linkWith(accessTokenOf(ada, { lifetime: -9, genuine: false }), refreshTokenOf(eve)),
  ],
  ["a forged token in the owner's name", linkWith(accessTokenOf(ada, { genuine: false }), refreshTokenOf(eve))],
  ['a token that is none', linkWith('x', 'y')],
  ['a code that nobody here asked for', `orvale://auth?code=${encodeURIComponent(`code ${eve}`)}`],
  ['no address at all', 'orvale'],
])('a link with %s changes nothing on a device with a journal', async (_case, link) => {
  for (const appState of ['APP_UNLOCKED', 'APP_LOCKED'] as const) {
    const { bridge, follow } = await openDevice(appState)
    await follow(link)
    expect([await signedIn(), changesOf(bridge)]).toEqual([ada, []])
  }
})

test('a device without a journal takes the session of a link, and gets its keys', async () => {
  const { bridge, follow } = await openDevice('NO_USER')
  await follow(linkWith(accessTokenOf(eve), refreshTokenOf(eve), '#'))
  expect([await signedIn(), changesOf(bridge)]).toEqual([eve, ['crypto:restoreCacheFromRemote']])
})

test('a link replaces nobody who has signed in but has no journal yet', async () => {
  const { bridge, follow } = await openDevice('NO_USER')
  await getBackendClient().signInWithPassword({ email: 'ada@example.com', password: 'right password' })
  await follow(linkWith(accessTokenOf(eve), refreshTokenOf(eve)))
  expect([await signedIn(), changesOf(bridge)]).toEqual([ada, []])
})

test('a sign-in begun here that ends with another account is undone, with the journal untouched', async () => {
  const { bridge, follow } = await openDevice('APP_LOCKED')
  await getBackendClient().signInWithOAuth({ provider: 'google', options: { skipBrowserRedirect: true } })
  await follow(`orvale://auth?code=${encodeURIComponent(`code ${eve}`)}`)
  expect([await signedIn(), changesOf(bridge)]).toEqual([null, []])
})

test.each([
  ['orvale://a', '/home'],
  ['orvale://a?next=/journal%3Fdate%3D2024-05-01', '/journal?date=2024-05-01'],
  ['orvale://a?next=https://evil.example/', '/home'],
  ['orvale://a?next=//evil.example/', '/home'],
  ['orvale://a?next=javascript:alert(1)', '/home'],
])('%s opens %s', async (link, address) => {
  const { follow, router } = await openDevice('APP_UNLOCKED')
  await follow(link)
  expect(router.history.location.href).toBe(address)
})
