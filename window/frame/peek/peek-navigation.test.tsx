// @vitest-environment happy-dom
import { createMemoryHistory, createRouter, RouterProvider } from '@tanstack/react-router'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'
import { routeTree } from '../../routes.tsx'
import { installFakeBackend } from '../../testing/fake-backend.ts'
import { installFakeBridge } from '../../testing/fake-bridge.ts'
import { type PeekNavigation, useDetailPeekNavigation } from './peek-navigation.tsx'

let peeks: PeekNavigation
vi.mock('../../memory/home-page.tsx', () => ({
  HomePage: () => {
    peeks = useDetailPeekNavigation()
    return null
  },
}))

let close: () => void = () => {}
afterEach(() => close())

async function openWindow(...addresses: string[]) {
  installFakeBridge()
  installFakeBackend()
  vi.stubGlobal('requestIdleCallback', () => 0)
  const router = createRouter({ routeTree, history: createMemoryHistory({ initialEntries: addresses }) })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  close = () => root.unmount()
  root.render(<RouterProvider router={router} />)
  await vi.waitFor(() => expect(peeks).toBeDefined(), 10_000)
  return {
    address: () => router.history.location.href,
    steps: () => router.history.length,
    shows: (peek: PeekNavigation['activePeek']) => vi.waitFor(() => expect(peeks.activePeek).toEqual(peek)),
  }
}

test('peeks opened out of one another are one step of the history, under the address of the last', async () => {
  const { address, steps, shows } = await openWindow('/journal', '/home')
  peeks.openMomentPeek('m')
  await shows({ type: 'moment', momentId: 'm' })
  expect(address()).toBe('/moment/m')

  peeks.openThreadPeek('t')
  await shows({ type: 'thread', threadId: 't' })
  expect([address(), steps()]).toEqual(['/thread/t', 3])

  peeks.closePeek()
  peeks.closePeek() // such as a deletion and an Escape at once
  await shows(undefined)
  expect(address()).toBe('/home')
})

test('a peek without a page before it in the history is closed on the spot', async () => {
  const { address, shows } = await openWindow('/home?peekMomentId=m&peekThreadId=t')
  await shows({ type: 'moment', momentId: 'm' })
  peeks.closePeek()
  await shows(undefined)
  expect(address()).toBe('/home')
})
