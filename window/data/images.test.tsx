// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ImageAttachmentReadResult } from '#shared/attachments.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { renderHook } from '../testing/render-hook.tsx'
import { useImage } from './images.ts'

/** Installs a bridge that returns images only when the test calls `finishRead`. */
function installPendingImageReads() {
  // Holds the reads that are requested but not answered yet, in the order of the requests. Each
  // `answer` resolves the promise that the bridge returned, so a read keeps its place among the
  // parallel reads until then.
  const pendingReads: { id: string; answer: (image: ImageAttachmentReadResult) => void }[] = []
  const { notify } = installFakeBridge({
    'attachments:readImage': (id) => new Promise((answer) => pendingReads.push({ id, answer })),
  })
  const revokeObjectURL = vi.spyOn(URL, 'revokeObjectURL')
  const finishRead = (id: string, image: ImageAttachmentReadResult = createImage()) => {
    // The read leaves the list before it is answered, so `waitForPendingReads` sees only open
    // reads. The id must be pending at this point, which is why the tests wait for it first.
    const index = pendingReads.findIndex((reading) => reading.id === id)
    pendingReads.splice(index, 1)[0]?.answer(image)
  }
  const waitForPendingReads = (...ids: string[]) =>
    vi.waitFor(() => expect(pendingReads.map(({ id }) => id)).toEqual(ids))
  const endSync = (...earlierStatuses: 'syncing'[]) => {
    for (const status of [...earlierStatuses, 'idle'] as const)
      notify('sync:status-changed', { status, lastSyncCompletedAt: null })
  }
  return { finishRead, waitForPendingReads, revokeObjectURL, endSync }
}

/**
 * A function, because `tryToReadImage` overwrites the bytes with zeros after copying them. Each
 * answer therefore needs an array of its own.
 */
const createImage = () => ({ status: 'available', bytes: new Uint8Array([1, 2, 3]), mimeType: 'image/png' }) as const

test('reads three images at a time, and skips those that are no longer shown', async () => {
  const { finishRead, waitForPendingReads } = installPendingImageReads()
  const views = ['a', 'b', 'c', 'd', 'e'].map((id) => renderHook(() => useImage(id, 'whole')))
  await waitForPendingReads('a', 'b', 'c')
  // `d` is still in the queue here. When `b` frees a place, `startQueuedReads` takes `d`, finds no
  // listeners, and goes on to `e`.
  views[3]?.close()
  finishRead('b')
  await waitForPendingReads('a', 'c', 'e')
  await vi.waitFor(() => expect(views[1]?.result?.source).toMatch(/^blob:/))
  // The count of active reads belongs to the module and outlives a test. Reads left open here
  // would take places from the tests below.
  for (const id of ['a', 'c', 'e']) finishRead(id)
})

test('keeps an image in memory once, and only while a component shows it', async () => {
  const { finishRead, waitForPendingReads, revokeObjectURL } = installPendingImageReads()
  const [first, second] = [renderHook(() => useImage('x', 'whole')), renderHook(() => useImage('x', 'whole'))]
  await waitForPendingReads('x')
  finishRead('x')
  await vi.waitFor(() => expect(second.result?.status).toBe('available'))
  const source = first.result?.source
  expect(second.result?.source).toBe(source)

  first.close()
  // An unused image is removed in a microtask after `close`, so a wrong call of `revokeObjectURL`
  // would have happened by the end of this pause.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(revokeObjectURL).not.toHaveBeenCalledWith(source)
  second.close()
  await vi.waitFor(() => expect(revokeObjectURL).toHaveBeenCalledWith(source))
})

test('reads a missing image again when `revision` changes', async () => {
  const { finishRead, waitForPendingReads } = installPendingImageReads()
  const before = renderHook(() => useImage('y', 'whole', 0))
  await waitForPendingReads('y')
  finishRead('y', { status: 'missing' })
  await vi.waitFor(() => expect(before.result?.status).toBe('unavailable'))
  // The new revision replaces the cached image but takes over its listeners. That is why the
  // answer also reaches `before`, although its own revision is still 0.
  const after = renderHook(() => useImage('y', 'whole', 1))
  await waitForPendingReads('y')
  finishRead('y')
  await vi.waitFor(() => expect([before.result?.status, after.result?.status]).toEqual(['available', 'available']))
})

test('reads a missing image only once after several syncs', async () => {
  const { finishRead, waitForPendingReads, endSync } = installPendingImageReads()
  const view = renderHook(() => useImage('z', 'whole'))
  await waitForPendingReads('z')
  finishRead('z', { status: 'missing' })
  await vi.waitFor(() => expect(view.result?.status).toBe('unavailable'))
  endSync() // this sync had started before the image was shown
  await waitForPendingReads('z')
  endSync('syncing')
  // The first sync has set the state back to loading, so the second one passes over the image. A
  // repeated read would make the list `z`, `z`.
  await waitForPendingReads('z')
  finishRead('z')
  await vi.waitFor(() => expect(view.result?.status).toBe('available'))
})
