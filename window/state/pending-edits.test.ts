import { expect, test, vi } from 'vitest'
import { toast } from '../ui/toast.tsx'
import { addPendingEditsSaver } from './pending-edits.ts'

test('tells the user why the window stays open if saving the images takes too long', async () => {
  vi.useFakeTimers()
  let closeWindow = async () => {}
  vi.stubGlobal('shellAPI', {
    onSavePendingEdits(save: typeof closeWindow) {
      closeWindow = save
      return () => {}
    },
  })
  const showInfo = vi.spyOn(toast, 'info')
  const saveDurationsMs = [4000, 8000]
  addPendingEditsSaver(() => new Promise((resolve) => setTimeout(resolve, saveDurationsMs.shift())))
  for (const expectedMessages of [0, 1]) {
    const closing = closeWindow()
    await vi.runAllTimersAsync()
    await closing
    expect(showInfo).toHaveBeenCalledTimes(expectedMessages)
  }
})
