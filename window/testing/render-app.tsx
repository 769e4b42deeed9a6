/** Renders the whole page with an open journal, for tests in happy-dom. */

import { createMemoryHistory, createRouter, RouterProvider } from '@tanstack/react-router'
import { createRoot } from 'react-dom/client'
import { onTestFinished, vi } from 'vitest'
import '../frame/app-layout.tsx' // import this now: otherwise, the first test would wait while it is loaded
import { routeTree } from '../routes.tsx'
import { installFakeBackend } from './fake-backend.ts'
import { type FakeAnswers, installFakeBridge } from './fake-bridge.ts'

/** Renders the page. `addresses` are the URLs in the browser's history, and the page shows the last one. */
export function renderApp(addresses: string[], answers: FakeAnswers = {}) {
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
    getUrl: () => router.history.location.href,
    /** Waits for the button, link or other control with this label, and returns it. */
    findByName: <Found extends HTMLElement>(name: string) =>
      vi.waitFor(() => {
        const controls = [...document.body.querySelectorAll<Found>('button, a, [role]')]
        const found = controls.find((element) => (element.getAttribute('aria-label') ?? element.textContent) === name)
        if (!found) throw new Error(`The window shows no "${name}"`)
        return found
      }),
  }
}
