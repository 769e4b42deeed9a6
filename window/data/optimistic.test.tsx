// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest'
import type { PinnedListItem } from '#shared/pinned.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { runHook } from '../testing/run-hook.tsx'
import { usePinMutations, usePinnedList } from './pinned.ts'
import { useSettings } from './settings.ts'

const pin = (id: string, position: number): PinnedListItem => ({
  id,
  item_type: 'thread',
  thread_id: id,
  moment_id: null,
  chat_id: null,
  entry_date: null,
  label: id,
  position,
})

test('pins keep the order they were dragged into, until the main process refuses it', async () => {
  let stored = ['a', 'b', 'c']
  // Replaced by each call of the reorder handler, so it settles the latest request. Calling it
  // without an error accepts the order, and with an error refuses it.
  let decide: (error?: Error) => void = () => {}
  const bridge = installFakeBridge({
    'db:pinned:list': () => stored.map(pin),
    'db:pinned:reorder': ({ orderedIds }) =>
      new Promise((resolve, reject) => {
        decide = (error) => {
          if (error) return reject(error)
          // The order is stored only on acceptance. A list read while the request is open would
          // still return the old order.
          stored = orderedIds
          resolve({ success: true })
        }
      }),
  })
  const screen = runHook(() => ({ pins: usePinnedList().data, reorder: usePinMutations().reorder }))
  const shows = (order: string) =>
    vi.waitFor(() => expect(screen.result.pins?.map(({ id, position }) => id + position).join(' ')).toBe(order))
  await shows('a0 b1 c2')

  // Positions are the indexes in this array, including the id that no cached pin has: `c` gets 0,
  // `a` gets 2 and `b` gets 3.
  screen.result.reorder.mutate(['c', 'gone', 'a', 'b'])
  await shows('c0 a2 b3')
  decide()
  await vi.waitFor(() => expect(screen.result.reorder.isSuccess).toBe(true))

  // Shows that the list was read again after the mutation, because only the bridge can supply an
  // item for `gone`.
  await shows('c0 gone1 a2 b3')

  screen.result.reorder.mutate(['b', 'c', 'a'])
  await shows('b0 c1 a2')
  const refuse = () => {
    throw new Error('Not authenticated')
  }
  // Without this, a new read of the list could restore the order and hide a rollback that doesn't
  // work.
  bridge.answer({ 'db:pinned:list': refuse })
  decide(new Error('Not authenticated'))
  await shows('c0 gone1 a2 b3')
})

test('a setting shows at once, and goes back when it is refused', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Registered before anything can fail, so `console.error` is restored even if an expectation
  // below throws.
  onTestFinished(() => error.mockRestore())
  let refuse: (error: Error) => void = () => {}
  const bridge = installFakeBridge()
  const screen = runHook(useSettings)
  const showsName = (name: string | null) =>
    vi.waitFor(() => expect(screen.result.settings).toEqual({ ...DEFAULT_SETTINGS, display_name: name }))
  await showsName(null)
  await screen.result.updateSettings({ display_name: 'Ada' })
  await showsName('Ada')

  // Replaces the answer only after `Ada` was saved, so that the refused update has an earlier
  // value to go back to.
  bridge.answer({
    'db:settings:update': () =>
      new Promise((_, reject) => {
        refuse = reject
      }),
  })
  const update = screen.result.updateSettings({ display_name: 'A'.repeat(65) })
  await showsName('A'.repeat(65))
  refuse(new Error('Invalid payload'))
  // The caller must get the error too, in addition to the old name returning on the screen.
  await expect(update).rejects.toThrow('Invalid payload')
  await showsName('Ada')
})
