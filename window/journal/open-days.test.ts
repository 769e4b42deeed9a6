import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Entry } from '#shared/entries.ts'
import { useAppStore } from '../state/app-store.ts'
import { savePendingEdits } from '../state/pending-edits.ts'
import { appStateSnapshot, FAKE_USER } from '../testing/fake-bridge.ts'
import type { Journal } from './autosave.ts'
import { enterDay, openDay, useSaveFailure } from './open-days.ts'

const DAY = '2026-10-22'
const LOCKED = new Error('Not authenticated')

const is = (...state: Parameters<typeof appStateSnapshot>) =>
  useAppStore.getState().updateFromMainProcess(appStateSnapshot(...state))

const save = vi.fn<Journal['save']>()
const journal = { save } as Partial<Journal> as Journal

/** Types a word on the day's page, then leaves it. */
async function writeAndLeave(day = openDay(DAY, journal)) {
  const view = { takeText: () => true, removeImages() {}, imagesRefused() {} }
  const leave = enterDay(day, view)
  day.take(null)
  day.write([{ type: 'paragraph', content: [{ text: 'word' }] }], view, day.state.edition)
  leave()
  await vi.advanceTimersByTimeAsync(10)
  return day
}

beforeEach(() => {
  vi.useFakeTimers()
  is('APP_UNLOCKED')
  save.mockReset().mockImplementation(async (entry_date, content) => ({ id: 'day', entry_date, content }) as Entry)
})
afterEach(() => {
  is('NO_USER')
  vi.useRealTimers()
})

test('a day that is all in the journal is forgotten', async () => {
  const day = await writeAndLeave()
  expect(save).toHaveBeenCalledOnce()
  expect(openDay(DAY, journal)).not.toBe(day)
})

test('what could not be saved before a lock outlives its page, and is saved after the next unlock', async () => {
  save.mockRejectedValue(LOCKED)
  const day = await writeAndLeave()
  is('APP_LOCKED')
  expect(useSaveFailure.getState().failure).toBe('Not authenticated')
  await expect(savePendingEdits()).rejects.toThrow(LOCKED)
  expect(openDay(DAY, journal)).toBe(day)

  save.mockResolvedValue(null)
  is('APP_UNLOCKED')
  await vi.advanceTimersByTimeAsync(10)
  expect(useSaveFailure.getState().failure).toBeNull()
  expect(openDay(DAY, journal)).not.toBe(day)
})

test.each([
  ['is on its way', () => new Promise<never>((_resolve, reject) => setTimeout(reject, 100, LOCKED))],
  ['has failed', () => Promise.reject(LOCKED)],
])("a save that %s when somebody else signs in never reaches that person's journal", async (_case, answer) => {
  save.mockImplementation(answer)
  await writeAndLeave()
  is('APP_LOCKED', { user: { ...FAKE_USER, id: 'somebody else' } })
  await vi.advanceTimersByTimeAsync(1000)
  save.mockClear()
  is('APP_UNLOCKED', { user: { ...FAKE_USER, id: 'somebody else' } })
  await savePendingEdits()
  expect(save).not.toHaveBeenCalled()
})

test('an image that arrives after somebody else has signed in brings no text into their journal', async () => {
  const importImage = () => new Promise((resolve) => setTimeout(resolve, 100, { name: 'a.png', url: 'image' }))
  const day = openDay(DAY, { save, importImage } as Partial<Journal> as Journal)
  const view = { takeText: () => true, removeImages() {}, imagesRefused() {} }
  const leave = enterDay(day, view)
  day.take(null)
  day.write([{ id: 'image', type: 'image', children: [] }], view, day.state.edition)
  const added = day.addImage(new File(['png'], 'a.png'), 'image', view)
  const finished = expect(day.finish()).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(10)
  leave()
  save.mockClear()
  is('APP_UNLOCKED', { user: { ...FAKE_USER, id: 'somebody else' } })
  expect(openDay(DAY, journal)).not.toBe(day)
  await vi.advanceTimersByTimeAsync(2000)
  await Promise.all([added, finished, savePendingEdits()])
  expect(save).not.toHaveBeenCalled()
})
