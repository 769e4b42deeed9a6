// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest'
import type { PinnedListItem } from '#shared/pinned.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { renderHook } from '../testing/render-hook.tsx'
import { usePinMutations, usePinnedList } from './pinned.ts'
import { useSettings } from './settings.ts'

/**
 * `map` passes the index as the second argument, so `storedIds.map(createPin)` numbers the pins by
 * their place in the array, starting at 0.
 */
const createPin = (id: string, position: number): PinnedListItem => ({
  id,
  item_type: 'thread',
  thread_id: id,
  moment_id: null,
  chat_id: null,
  entry_date: null,
  label: id,
  position,
})

test('shows the new order of the pins at once, and the old one if the main process rejects it', async () => {
  // Plays the part of the stored order. It changes only when `finishReordering` is called without
  // an error, so until then a new order on the screen can come only from the cache.
  let storedIds = ['a', 'b', 'c']
  let finishReordering: (error?: Error) => void = () => {}
  const bridge = installFakeBridge({
    'db:pinned:list': () => storedIds.map(createPin),
    'db:pinned:reorder': ({ orderedIds }) =>
      new Promise((resolve, reject) => {
        finishReordering = (error) => {
          if (error) return reject(error)
          storedIds = orderedIds
          resolve({ success: true })
        }
      }),
  })
  const screen = renderHook(() => ({ pins: usePinnedList().data, reorder: usePinMutations().reorder }))
  // Joins each id with its position, so `a0 b1 c2` checks the order of the items and their
  // `position` fields together.
  const waitForOrder = (order: string) =>
    vi.waitFor(() => expect(screen.result.pins?.map(({ id, position }) => id + position).join(' ')).toBe(order))
  await waitForOrder('a0 b1 c2')

  // `gone` isn't in the cached list, so `reorderItems` leaves it out. Its index 1 still counts,
  // which gives `a` position 2 and `b` position 3.
  screen.result.reorder.mutate(['c', 'gone', 'a', 'b'])
  await waitForOrder('c0 a2 b3')
  finishReordering()
  await vi.waitFor(() => expect(screen.result.reorder.isSuccess).toBe(true))

  // The list has been read again after the success. The bridge now builds a pin for `gone` too, so
  // position 1 is filled.
  await waitForOrder('c0 gone1 a2 b3')

  screen.result.reorder.mutate(['b', 'c', 'a'])
  await waitForOrder('b0 c1 a2')
  const throwError = () => {
    throw new Error('Not authenticated')
  }
  // From here on, reading the list fails as well. The old order can therefore come back only from
  // the items that `onMutate` saved.
  bridge.answer({ 'db:pinned:list': throwError })
  finishReordering(new Error('Not authenticated'))
  await waitForOrder('c0 gone1 a2 b3')
})

test('shows a changed setting at once, and the old value if the main process rejects it', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => error.mockRestore())
  let rejectUpdate: (error: Error) => void = () => {}
  const bridge = installFakeBridge()
  const screen = renderHook(useSettings)
  const waitForName = (name: string | null) =>
    vi.waitFor(() => expect(screen.result.settings).toEqual({ ...DEFAULT_SETTINGS, display_name: name }))
  await waitForName(null)
  await screen.result.updateSettings({ display_name: 'Ada' })
  await waitForName('Ada')

  bridge.answer({
    'db:settings:update': () =>
      new Promise((_, reject) => {
        rejectUpdate = reject
      }),
  })
  // Not awaited yet, because this promise stays open until `rejectUpdate` is called. The long name
  // must be visible before that.
  const update = screen.result.updateSettings({ display_name: 'A'.repeat(65) })
  await waitForName('A'.repeat(65))
  rejectUpdate(new Error('Invalid payload'))
  await expect(update).rejects.toThrow('Invalid payload')
  await waitForName('Ada')
})
