import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Entry } from '#shared/entries.ts'
import { useAppStore } from '../state/app-store.ts'
import { savePendingEdits } from '../state/pending-edits.ts'
import { appStateSnapshot, FAKE_USER } from '../testing/fake-bridge.ts'
import type { Journal } from './autosave.ts'
import { addDayView, getAutosave, useSaveFailure } from './open-days.ts'

const DAY = '2026-10-22'
const LOCKED = new Error('Not authenticated')

const setAppState = (...state: Parameters<typeof appStateSnapshot>) =>
  useAppStore.getState().updateFromMainProcess(appStateSnapshot(...state))

const save = vi.fn<Journal['save']>()
const journal = { save } as Partial<Journal> as Journal

/** Types a word on the day's page, then leaves it. */
async function writeAndLeave(day = getAutosave(DAY, journal)) {
  const view = { replaceText: () => true, removeImages() {}, showImageError() {} }
  const leave = addDayView(day, view)
  day.receiveEntry(null)
  day.updateText([{ type: 'paragraph', content: [{ text: 'word' }] }], view, day.state.editorKey)
  leave()
  await vi.advanceTimersByTimeAsync(10)
  return day
}

beforeEach(() => {
  vi.useFakeTimers()
  setAppState('APP_UNLOCKED')
  save.mockReset().mockImplementation(async (entry_date, content) => ({ id: 'day', entry_date, content }) as Entry)
})
afterEach(() => {
  setAppState('NO_USER')
  vi.useRealTimers()
})

test('drops a closed day when everything is saved', async () => {
  const day = await writeAndLeave()
  expect(save).toHaveBeenCalledOnce()
  expect(getAutosave(DAY, journal)).not.toBe(day)
})

test('keeps unsaved text of a closed page while the journal is locked, and saves it after unlocking', async () => {
  save.mockRejectedValue(LOCKED)
  const day = await writeAndLeave()
  setAppState('APP_LOCKED')
  expect(useSaveFailure.getState().failure).toBe('Not authenticated')
  await expect(savePendingEdits()).rejects.toThrow(LOCKED)
  expect(getAutosave(DAY, journal)).toBe(day)

  save.mockResolvedValue(null)
  setAppState('APP_UNLOCKED')
  await vi.advanceTimersByTimeAsync(10)
  expect(useSaveFailure.getState().failure).toBeNull()
  expect(getAutosave(DAY, journal)).not.toBe(day)
})

test.each([
  ['is running', () => new Promise<never>((_resolve, reject) => setTimeout(reject, 100, LOCKED))],
  ['has failed', () => Promise.reject(LOCKED)],
])('never saves text in the journal of another user, if a save %s when they sign in', async (_case, answer) => {
  save.mockImplementation(answer)
  await writeAndLeave()
  setAppState('APP_LOCKED', { user: { ...FAKE_USER, id: 'somebody else' } })
  await vi.advanceTimersByTimeAsync(1000)
  save.mockClear()
  setAppState('APP_UNLOCKED', { user: { ...FAKE_USER, id: 'somebody else' } })
  await savePendingEdits()
  expect(save).not.toHaveBeenCalled()
})

test('never saves text in the journal of another user, if an image upload ends after they sign in', async () => {
  const importImage = () => new Promise((resolve) => setTimeout(resolve, 100, { name: 'a.png', url: 'image' }))
  const day = getAutosave(DAY, { save, importImage } as Partial<Journal> as Journal)
  const view = { replaceText: () => true, removeImages() {}, showImageError() {} }
  const leave = addDayView(day, view)
  day.receiveEntry(null)
  day.updateText([{ id: 'image', type: 'image', children: [] }], view, day.state.editorKey)
  const added = day.addImage(new File(['png'], 'a.png'), 'image', view)
  const finished = expect(day.finish()).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(10)
  leave()
  save.mockClear()
  setAppState('APP_UNLOCKED', { user: { ...FAKE_USER, id: 'somebody else' } })
  expect(getAutosave(DAY, journal)).not.toBe(day)
  await vi.advanceTimersByTimeAsync(2000)
  await Promise.all([added, finished, savePendingEdits()])
  expect(save).not.toHaveBeenCalled()
})
