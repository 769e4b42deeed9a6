// @vitest-environment happy-dom
import { createMemoryHistory, createRouter, RouterProvider } from '@tanstack/react-router'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppStateKind } from '#shared/app-state.ts'
import type { AppUpdateState } from '#shared/app-update.ts'
import { routeTree } from '../routes.tsx'
import { installFakeBackend } from '../testing/fake-backend.ts'
import { appStateSnapshot, type FakeAnswers, installFakeBridge } from '../testing/fake-bridge.ts'
import { useAppStore } from './app-store.ts'

const firstState = useAppStore.getInitialState()
let close: () => void = () => {}

beforeEach(() => {
  useAppStore.setState(firstState, true)
  installFakeBackend()
  vi.stubGlobal('requestIdleCallback', () => 0)
})
afterEach(() => close())

/** The whole window, from its root, at one address. */
async function openWindow(address: string, answers: FakeAnswers) {
  const bridge = installFakeBridge(answers)
  const router = createRouter({ routeTree, history: createMemoryHistory({ initialEntries: ['/reflect', address] }) })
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
  ['NO_USER', '/home', 'Create an account'],
  ['NO_USER', '/sign-in', 'Sign in'],
  ['ONBOARDING_IN_PROGRESS', '/home', 'Set up your journal'],
  ['BLOCKED_REQUIRES_INTERNET', '/home', 'Internet Connection Required'],
  ['BLOCKED_REQUIRES_SERVER', '/home', 'Service Temporarily Unavailable'],
  ['APP_LOCKED', '/home', 'Your journal is locked'],
  ['APP_UPDATING', '/home', 'Updating your journal'],
  ['APP_UNLOCKED', '/threads', 'Threads'],
  ['APP_UNLOCKED_NEEDS_REAUTH', '/threads', 'Threads'],
])('%s at %s shows "%s"', async (appState, address, text) => {
  const { shows, router } = await openWindow(address, { 'app-state:get': () => appStateSnapshot(appState) })
  await shows(text)
  expect(router.state.location.pathname).toBe(address)
})

test('an open journal leaves the sign-in path, which is gone from the history', async () => {
  const { router, shows } = await openWindow('/sign-in', {})
  await shows('Home')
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
  await shows('Home')

  const mandatory: AppUpdateState = { status: 'available', version: '2.0.0', mandatory: true, error: 'No connection.' }
  bridge.notify('app-update:state-changed', mandatory)
  await shows('No connection.')
  bridge.notify('app-state:changed', appStateSnapshot('APP_LOCKED'))
  expect(useAppStore.getState().appState).toBe('APP_UNLOCKED')
})
