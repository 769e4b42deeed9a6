// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { openWindow } from '../../testing/open-window.tsx'
import { type PeekNavigation, useDetailPeekNavigation } from './peek-navigation.tsx'

let peeks: PeekNavigation
vi.mock('../../memory/home-page.tsx', () => ({
  HomePage: () => {
    peeks = useDetailPeekNavigation()
    return null
  },
}))

async function openPage(...addresses: string[]) {
  const { address, router } = openWindow(addresses)
  await vi.waitFor(() => expect(peeks).toBeDefined())
  return {
    address,
    steps: () => router.history.length,
    shows: (peek: PeekNavigation['activePeek']) => vi.waitFor(() => expect(peeks.activePeek).toEqual(peek)),
  }
}

test('peeks opened out of one another are one step of the history, under the address of the last', async () => {
  const { address, steps, shows } = await openPage('/journal', '/home')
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
  const { address, shows } = await openPage('/home?peekMomentId=m&peekThreadId=t')
  await shows({ type: 'moment', momentId: 'm' })
  peeks.closePeek()
  await shows(undefined)
  expect(address()).toBe('/home')
})
