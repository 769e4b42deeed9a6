/**
 * Renders a single screen in happy-dom, for tests. The tests find fields by their labels and buttons by their texts, as
 * a user does.
 */

import { QueryClientProvider } from '@tanstack/react-query'
import { createMemoryHistory, createRouter, RouterContextProvider } from '@tanstack/react-router'
import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, vi } from 'vitest'
import { createQueryClient } from '../data/query-client.ts'
import { routeTree } from '../routes.tsx'

export function renderScreen(screen: ReactNode) {
  const container = document.createElement('div')
  document.body.replaceChildren(container)
  const router = createRouter({ routeTree, history: createMemoryHistory() })
  createRoot(container).render(
    <QueryClientProvider client={createQueryClient()}>
      <RouterContextProvider router={router}>{screen}</RouterContextProvider>
    </QueryClientProvider>,
  )

  const find = <Found extends Element>(selector: string, name: string) =>
    vi.waitFor(() => {
      const found = [...document.body.querySelectorAll(selector)].find((element) => element.textContent === name)
      if (!found) throw new Error(`The screen has no ${selector} "${name}"`)
      return found as Found
    })

  return {
    router,
    waitForText: (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text)),
    expectNoText: (text: string) => expect(document.body.textContent).not.toContain(text),
    async field(label: string) {
      return (await find<HTMLLabelElement>('label', label)).control as HTMLInputElement
    },
    async type(label: string, text: string) {
      const field = await this.field(label)
      // React replaces the `value` setter of the element, and ignores the event if that setter is used. So call the
      // browser's own setter.
      const browserProperty = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')
      browserProperty?.set?.call(field, text)
      field.dispatchEvent(new Event('input', { bubbles: true }))
    },
    /** Clicks the button as often as `times` says. React can't render anything between the clicks. */
    async press(name: string, times = 1) {
      const button = await find<HTMLButtonElement>('button', name)
      for (let press = 0; press < times; press++) button.click()
    },
  }
}
