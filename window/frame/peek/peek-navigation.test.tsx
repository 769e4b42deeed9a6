// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { renderApp } from '../../testing/render-app.tsx'
import { type PeekNavigation, useDetailPeekNavigation } from './peek-navigation.tsx'

let peekNavigation: PeekNavigation
vi.mock('../../memory/home-page.tsx', () => ({
  HomePage: () => {
    peekNavigation = useDetailPeekNavigation()
    return null
  },
}))

async function openPage(...urls: string[]) {
  const { getUrl: address, router } = renderApp(urls)
  await vi.waitFor(() => expect(peekNavigation).toBeDefined())
  return {
    address,
    historyLength: () => router.history.length,
    showsPeek: (peek: PeekNavigation['activePeek']) =>
      vi.waitFor(() => expect(peekNavigation.activePeek).toEqual(peek)),
  }
}

test('a peek that opens another one is replaced by it, in the URL and in the history', async () => {
  const { address, historyLength, showsPeek } = await openPage('/journal', '/home')
  peekNavigation.openMomentPeek('m')
  await showsPeek({ type: 'moment', momentId: 'm' })
  expect(address()).toBe('/moment/m')

  peekNavigation.openThreadPeek('t')
  await showsPeek({ type: 'thread', threadId: 't' })
  expect([address(), historyLength()]).toEqual(['/thread/t', 3])

  peekNavigation.closePeek()
  peekNavigation.closePeek() // as if the item was deleted and Escape was pressed at the same time
  await showsPeek(undefined)
  expect(address()).toBe('/home')
})

test('closes a peek without going back if the history has no earlier page', async () => {
  const { address, showsPeek } = await openPage('/home?peekMomentId=m&peekThreadId=t')
  await showsPeek({ type: 'moment', momentId: 'm' })
  peekNavigation.closePeek()
  await showsPeek(undefined)
  expect(address()).toBe('/home')
})
