// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest'
import { runHook } from '../../testing/run-hook.tsx'
import { useRestingHands } from './use-resting-hands.ts'

test('what opens by itself waits until nobody is writing', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const screen = runHook(() => useRestingHands(true))
  await vi.waitFor(() => expect(screen.result).toBe(false))
  for (let letter = 0; letter < 10; letter++) {
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
    await vi.advanceTimersByTimeAsync(1000)
    expect(screen.result).toBe(false)
  }
  await vi.advanceTimersByTimeAsync(3000)
  await vi.waitFor(() => expect(screen.result).toBe(true))
})
