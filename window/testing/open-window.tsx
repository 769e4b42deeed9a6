/** The whole open journal at an address, as a person finds it. For tests in happy-dom. */

import { createMemoryHistory, createRouter, RouterProvider } from '@tanstack/react-router'
import { createRoot } from 'react-dom/client'
import { onTestFinished, vi } from 'vitest'
import '../frame/app-layout.tsx' // loaded before any test waits for what is drawn
import { routeTree } from '../routes.tsx'
import { installFakeBackend } from './fake-backend.ts'
import { type FakeAnswers, installFakeBridge } from './fake-bridge.ts'

/** The last address is the one that shows. */
export function openWindow(addresses: string[], answers: FakeAnswers = {}) {
  const bridge = installFakeBridge(answers)
  installFakeBackend()
  vi.stubGlobal('requestIdleCallback', () => 0)
  const router = createRouter({ routeTree, history: createMemoryHistory({ initialEntries: addresses }) })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => root.unmount())
  root.render(<RouterProvider router={router} />)

  return {
    bridge,
    router,
    address: () => router.history.location.href,
    /** The element that a person or a screen reader knows by this name. */
    find: <Found extends HTMLElement>(name: string) =>
      vi.waitFor(() => {
        const found = [...document.body.querySelectorAll<Found>('button, a, [role]')].find((element) => {
          return (element.getAttribute('aria-label') ?? element.textContent) === name
        })
        if (!found) throw new Error(`The window shows no "${name}"`)
        return found
      }),
  }
}
