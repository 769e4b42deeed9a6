// @vitest-environment happy-dom
import { QueryClientProvider, useQuery } from '@tanstack/react-query'
import {
  type AnyRoute,
  createMemoryHistory,
  createRootRoute,
  createRouter,
  RouterProvider,
} from '@tanstack/react-router'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppStateKind } from '#shared/app-state.ts'
import type { AppUpdateState } from '#shared/app-update.ts'
import { AppStateGate } from './app-state-gate.tsx'
import { createQueryClient } from './data/query-client.ts'
import { routeTree } from './routes.tsx'
import { useAppStore } from './state/app-store.ts'
import { installFakeBackend } from './testing/fake-backend.ts'
import { appStateSnapshot, type FakeAnswers, installFakeBridge } from './testing/fake-bridge.ts'

// These tests only check which screen is shown, so each screen is replaced by a short text.
vi.mock('./account/sign-in-screen.tsx', () => ({ SignInScreen: () => 'sign in' }))
// The mocks keep the export names that the gate's lazy imports ask for, so the real lazy loading
// still runs and only the content of the screens is replaced.
vi.mock('./account/sign-up-screen.tsx', () => ({ SignUpScreen: () => 'sign up' }))
vi.mock('./account/onboarding-flow.tsx', () => ({ OnboardingFlow: () => 'onboarding' }))
vi.mock('./account/locked-screen.tsx', () => ({ LockedScreen: () => 'locked' }))
vi.mock('./account/service-unavailable-card.tsx', () => ({
  // The reason is part of the text, so the table of states below can tell the internet case from
  // the server case.
  ServiceUnavailableCard: ({ reason }: { reason: string }) => `no ${reason}`,
}))
vi.mock('./frame/journal-update-screen.tsx', () => ({ JournalUpdateScreen: () => 'journal update' }))
vi.mock('./frame/mandatory-update-screen.tsx', () => ({ MandatoryUpdateScreen: () => 'app update' }))
vi.mock('./frame/app-layout.tsx', () => ({ AppLayout: () => 'open journal' }))

/**
 * The store is one object shared by all tests in this file. Its first state is kept here so that
 * it can be put back before each test.
 */
const initialState = useAppStore.getInitialState()
let closeWindow: () => void = () => {}

beforeEach(() => {
  // With `true`, the state is replaced rather than merged, so no key that an earlier test has set
  // survives.
  useAppStore.setState(initialState, true)
  installFakeBackend()
  // This stub never calls its callback, so work that is handed to it does not run during a test.
  vi.stubGlobal('requestIdleCallback', () => 0)
})
// The arrow function reads `closeWindow` when the test ends. Passing the variable itself would
// register the empty function it holds now, and the windows would stay mounted.
afterEach(() => closeWindow())

/** Renders the whole page at a URL. */
async function openWindow(url: string, answers: FakeAnswers, routes: AnyRoute = routeTree) {
  // The bridge must be installed before the page renders, because effects start to send requests
  // and register listeners right after the first render.
  const bridge = installFakeBridge(answers)
  // The memory history starts at its last entry, which is `url`. `/reflect` lies behind it, so
  // that a test can go back one step.
  const router = createRouter({
    routeTree: routes,
    history: createMemoryHistory({ initialEntries: ['/reflect', url] }),
  })
  const container = document.body.appendChild(document.createElement('div'))
  const root = createRoot(container)
  // This is set before rendering, so the page is also removed if the test fails later.
  closeWindow = () => {
    root.unmount()
    container.remove()
  }
  root.render(<RouterProvider router={router} />)
  // The screens load lazily and the state arrives asynchronously, so the text is checked
  // repeatedly until it appears or the wait times out.
  const shows = (text: string) => vi.waitFor(() => expect(container.textContent).toContain(text))
  return { bridge, router, shows }
}

// Each row holds the app state, the URL and the expected text. The two `NO_USER` rows differ only
// in the URL: the sign-in screen needs `/sign-in` in the path, and other paths show the sign-up.
test.each<[AppStateKind, string, string]>([
  ['NO_USER', '/home', 'sign up'],
  ['NO_USER', '/sign-in', 'sign in'],
  ['ONBOARDING_IN_PROGRESS', '/home', 'onboarding'],
  ['BLOCKED_REQUIRES_INTERNET', '/home', 'no internet'],
  ['BLOCKED_REQUIRES_SERVER', '/home', 'no server'],
  ['APP_LOCKED', '/home', 'locked'],
  ['APP_UPDATING', '/home', 'journal update'],
  ['APP_UNLOCKED', '/threads', 'open journal'],
  ['APP_UNLOCKED_NEEDS_REAUTH', '/threads', 'open journal'],
])('in the state %s, the URL %s shows "%s"', async (appState, url, text) => {
  const { shows, router } = await openWindow(url, { 'app-state:get': () => appStateSnapshot(appState) })
  await shows(text)
  // None of these combinations may redirect, so the path must still be the one that was opened.
  expect(router.state.location.pathname).toBe(url)
})

test('replaces the sign-in path by the home page while the journal is open, even in the history', async () => {
  const { router, shows } = await openWindow('/sign-in', {})
  await shows('open journal')
  expect(router.state.location.pathname).toBe('/home')
  // Replacing turns the history `/reflect`, `/sign-in` into `/reflect`, `/home`, so one step back
  // reaches `/reflect`. If the redirect pushed an entry instead, this step would land on
  // `/sign-in`.
  router.history.back()
  await vi.waitFor(() => expect(router.state.location.pathname).toBe('/reflect'))
})

test('sends no other request before the update state is known, and shows only a mandatory update', async () => {
  let sendUpdateState: (state: AppUpdateState) => void = () => {}
  const { bridge, shows } = await openWindow('/home', {
    'app-update:get-state': () =>
      new Promise((resolve) => {
        // Keeping `resolve` lets the test decide when the update state arrives, so it can look at
        // the time before the answer.
        sendUpdateState = resolve
      }),
  })
  // Waiting for this request first proves that the page is running. Otherwise the next check would
  // also pass if nothing had rendered yet.
  await vi.waitFor(() => expect(bridge.callsOf('app-update:get-state')).toHaveLength(1))
  expect(bridge.callsOf('app-state:get')).toEqual([])
  sendUpdateState({ status: 'idle', version: null, mandatory: false })
  await shows('open journal')

  const mandatory: AppUpdateState = { status: 'available', version: '2.0.0', mandatory: true }
  bridge.notify('app-update:state-changed', mandatory)
  await shows('app update')
  // The listener is removed in an effect cleanup, which may run after the new screen is visible.
  // The next notice must not be sent before that.
  await vi.waitFor(() => expect(bridge.hasListener('app-state:changed')).toBe(false))
  bridge.notify('app-state:changed', appStateSnapshot('APP_LOCKED'))
  // The store still holds the state from before the update, which shows that the `APP_LOCKED`
  // notice did not reach it.
  expect(useAppStore.getState().appState).toBe('APP_UNLOCKED')
})

test('never shows the empty results of requests that were sent while the journal was being locked', async () => {
  // The test creates its own client so that it can look into the cache that the gate clears.
  const queryClient = createQueryClient()
  const dayQuery = { queryKey: ['day'], queryFn: () => database.entries.getByDate('2024-05-01') }
  const Day = () => {
    const { data } = useQuery(dayQuery)
    // `undefined` means that the read has not finished, while `null` is a finished read without an
    // entry. Only the second shows "an empty day", so that text proves that an empty result was in
    // the cache.
    return <p>{data === undefined ? 'reading' : (data?.content ?? 'an empty day')}</p>
  }
  const routes = createRootRoute({
    component: () => (
      <QueryClientProvider client={queryClient}>
        <AppStateGate>
          <Day />
        </AppStateGate>
      </QueryClientProvider>
    ),
  })
  const { bridge, shows } = await openWindow('/home', { 'db:entries:getByDate': () => null }, routes)
  await shows('an empty day')
  bridge.notify('app-state:changed', appStateSnapshot('APP_LOCKED'))
  await shows('locked')
  // Locking unmounts `Day`, which leaves its query without an observer. The gate then removes it
  // as an inactive query.
  await vi.waitFor(() => expect(queryClient.getQueryCache().getAll()).toEqual([]))

  const savedEntry = await bridge.page.database.entries.upsert({
    entry_date: '2024-05-01',
    content: 'It rained.',
    updated_at: null,
  })
  // The new answer is set before the unlock notice, so a read after unlocking finds the entry. If
  // the old `null` were still used, the page would show "an empty day" instead.
  bridge.answer({ 'db:entries:getByDate': () => savedEntry })
  bridge.notify('app-state:changed', appStateSnapshot('APP_UNLOCKED'))
  await shows('It rained.')
})

test('shows the right screen after the next notice if the first request for the app state fails', async () => {
  // The spy keeps the expected failure out of the test output.
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { bridge, shows } = await openWindow('/home', {
    'app-state:get': () => {
      throw new Error('not yet')
    },
  })
  // The failed request must still end the loading state, and the listener must stay registered, or
  // the notice below would change nothing.
  await shows('no internet')
  bridge.notify('app-state:changed', appStateSnapshot('APP_LOCKED'))
  await shows('locked')
  consoleError.mockRestore()
})
