// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ImageAttachmentReadResult } from '#shared/attachments.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { runHook } from '../testing/run-hook.tsx'
import { useImage } from './images.ts'

/** Photos that are read only when the test says so. */
function holdBackPhotos() {
  const readings: { id: string; answer: (image: ImageAttachmentReadResult) => void }[] = []
  const { notify } = installFakeBridge({
    'attachments:readImage': (id) => new Promise((answer) => readings.push({ id, answer })),
  })
  const revoked = vi.spyOn(URL, 'revokeObjectURL')
  const finish = (id: string, image: ImageAttachmentReadResult = photo()) => {
    const place = readings.findIndex((reading) => reading.id === id)
    readings.splice(place, 1)[0]?.answer(image)
  }
  const isReading = (...ids: string[]) => vi.waitFor(() => expect(readings.map(({ id }) => id)).toEqual(ids))
  const endSync = (...before: 'syncing'[]) => {
    for (const status of [...before, 'idle'] as const)
      notify('sync:status-changed', { status, lastSyncCompletedAt: null })
  }
  return { finish, isReading, revoked, endSync }
}

const photo = () => ({ status: 'available', bytes: new Uint8Array([1, 2, 3]), mimeType: 'image/png' }) as const

test('pictures are read a few at a time, and one that has gone out of view before its turn is not read', async () => {
  const { finish, isReading } = holdBackPhotos()
  const views = ['a', 'b', 'c', 'd', 'e'].map((id) => runHook(() => useImage(id, 'whole')))
  await isReading('a', 'b', 'c')
  views[3]?.close()
  finish('b')
  await isReading('a', 'c', 'e')
  await vi.waitFor(() => expect(views[1]?.result?.source).toMatch(/^blob:/))
  for (const id of ['a', 'c', 'e']) finish(id)
})

test('a picture is in memory once, and as long as something shows it', async () => {
  const { finish, isReading, revoked } = holdBackPhotos()
  const [first, second] = [runHook(() => useImage('x', 'whole')), runHook(() => useImage('x', 'whole'))]
  await isReading('x')
  finish('x')
  await vi.waitFor(() => expect(second.result?.status).toBe('available'))
  const source = first.result?.source
  expect(second.result?.source).toBe(source)

  first.close()
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(revoked).not.toHaveBeenCalledWith(source)
  second.close()
  await vi.waitFor(() => expect(revoked).toHaveBeenCalledWith(source))
})

test('what was missing is read again after a sync', async () => {
  const { finish, isReading } = holdBackPhotos()
  const before = runHook(() => useImage('y', 'whole', 0))
  await isReading('y')
  finish('y', { status: 'missing' })
  await vi.waitFor(() => expect(before.result?.status).toBe('unavailable'))
  const after = runHook(() => useImage('y', 'whole', 1))
  await isReading('y')
  finish('y')
  await vi.waitFor(() => expect([before.result?.status, after.result?.status]).toEqual(['available', 'available']))
})

test('a missing picture is read once, however many syncs end meanwhile', async () => {
  const { finish, isReading, endSync } = holdBackPhotos()
  const view = runHook(() => useImage('z', 'whole'))
  await isReading('z')
  finish('z', { status: 'missing' })
  await vi.waitFor(() => expect(view.result?.status).toBe('unavailable'))
  endSync() // of one that had begun before the picture was shown
  await isReading('z')
  endSync('syncing')
  await isReading('z')
  finish('z')
  await vi.waitFor(() => expect(view.result?.status).toBe('available'))
})
