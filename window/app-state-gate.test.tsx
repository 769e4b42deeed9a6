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

// Which screen is chosen, whatever it looks like.
vi.mock('./account/sign-in-screen.tsx', () => ({ SignInScreen: () => 'sign in' }))
vi.mock('./account/sign-up-screen.tsx', () => ({ SignUpScreen: () => 'sign up' }))
vi.mock('./account/onboarding-flow.tsx', () => ({ OnboardingFlow: () => 'onboarding' }))
vi.mock('./account/locked-screen.tsx', () => ({ LockedScreen: () => 'locked' }))
vi.mock('./account/service-unavailable-card.tsx', () => ({
  ServiceUnavailableCard: ({ reason }: { reason: string }) => `no ${reason}`,
}))
vi.mock('./frame/journal-update-screen.tsx', () => ({ JournalUpdateScreen: () => 'journal update' }))
vi.mock('./frame/mandatory-update-screen.tsx', () => ({ MandatoryUpdateScreen: () => 'app update' }))
vi.mock('./frame/app-layout.tsx', () => ({ AppLayout: () => 'open journal' }))

const firstState = useAppStore.getInitialState()
let close: () => void = () => {}

beforeEach(() => {
  useAppStore.setState(firstState, true)
  installFakeBackend()
  vi.stubGlobal('requestIdleCallback', () => 0)
})
afterEach(() => close())

/** The whole window, from its root, at one address. */
async function openWindow(address: string, answers: FakeAnswers, routes: AnyRoute = routeTree) {
  const bridge = installFakeBridge(answers)
  const router = createRouter({
    routeTree: routes,
    history: createMemoryHistory({ initialEntries: ['/reflect', address] }),
  })
  const container = document.body.appendChild(document.createElement('div'))
  const root = createRoot(container)
  close = () => {
    root.unmount()
    container.remove()
  }
  root.render(<RouterProvider router={router} />)
  const shows = (text: string) => vi.waitFor(() => expect(container.textContent).toContain(text))
  return { bridge, router, shows }
}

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
])('%s at %s shows "%s"', async (appState, address, text) => {
  const { shows, router } = await openWindow(address, { 'app-state:get': () => appStateSnapshot(appState) })
  await shows(text)
  expect(router.state.location.pathname).toBe(address)
})

test('an open journal leaves the sign-in path, which is gone from the history', async () => {
  const { router, shows } = await openWindow('/sign-in', {})
  await shows('open journal')
  expect(router.state.location.pathname).toBe('/home')
  router.history.back()
  await vi.waitFor(() => expect(router.state.location.pathname).toBe('/reflect'))
})

test('nothing is asked before the update state is known, and a mandatory update takes the window', async () => {
  let tell: (state: AppUpdateState) => void = () => {}
  const { bridge, shows } = await openWindow('/home', {
    'app-update:get-state': () =>
      new Promise((resolve) => {
        tell = resolve
      }),
  })
  await vi.waitFor(() => expect(bridge.callsOf('app-update:get-state')).toHaveLength(1))
  expect(bridge.callsOf('app-state:get')).toEqual([])
  tell({ status: 'idle', version: null, mandatory: false })
  await shows('open journal')

  const mandatory: AppUpdateState = { status: 'available', version: '2.0.0', mandatory: true }
  bridge.notify('app-update:state-changed', mandatory)
  await shows('app update')
  await vi.waitFor(() => expect(bridge.isHeard('app-state:changed')).toBe(false))
  bridge.notify('app-state:changed', appStateSnapshot('APP_LOCKED'))
  expect(useAppStore.getState().appState).toBe('APP_UNLOCKED')
})

test('what was read while the journal was being locked is forgotten before it opens again', async () => {
  const queryClient = createQueryClient()
  const day = { queryKey: ['day'], queryFn: () => database.entries.getByDate('2024-05-01') }
  const Day = () => {
    const { data } = useQuery(day)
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
  await vi.waitFor(() => expect(queryClient.getQueryCache().getAll()).toEqual([]))

  const written = await bridge.page.database.entries.upsert({
    entry_date: '2024-05-01',
    content: 'It rained.',
    updated_at: null,
  })
  bridge.answer({ 'db:entries:getByDate': () => written })
  bridge.notify('app-state:changed', appStateSnapshot('APP_UNLOCKED'))
  await shows('It rained.')
})

test('a window whose first question fails is put right by the next notice', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { bridge, shows } = await openWindow('/home', {
    'app-state:get': () => {
      throw new Error('not yet')
    },
  })
  await shows('no internet')
  bridge.notify('app-state:changed', appStateSnapshot('APP_LOCKED'))
  await shows('locked')
  logged.mockRestore()
})
