import { expect, test, vi } from 'vitest'
import { toast } from '../ui/toast.tsx'
import { addPendingEditsSaver } from './pending-edits.ts'

test('whoever closes while many photos are on their way is told why the window stays', async () => {
  vi.useFakeTimers()
  let close = async () => {}
  vi.stubGlobal('shellAPI', {
    onSavePendingEdits(save: typeof close) {
      close = save
      return () => {}
    },
  })
  const told = vi.spyOn(toast, 'info')
  const photos = [4000, 8000]
  addPendingEditsSaver(() => new Promise((resolve) => setTimeout(resolve, photos.shift())))
  for (const times of [0, 1]) {
    const closed = close()
    await vi.runAllTimersAsync()
    await closed
    expect(told).toHaveBeenCalledTimes(times)
  }
})
