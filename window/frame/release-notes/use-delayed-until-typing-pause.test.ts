// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest'
import { renderHook } from '../../testing/render-hook.tsx'
import { useDelayedUntilTypingPause } from './use-delayed-until-typing-pause.ts'

test('returns true only after a pause in typing', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const screen = renderHook(() => useDelayedUntilTypingPause(true))
  await vi.waitFor(() => expect(screen.result).toBe(false))
  for (let letter = 0; letter < 10; letter++) {
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
    await vi.advanceTimersByTimeAsync(1000)
    expect(screen.result).toBe(false)
  }
  await vi.advanceTimersByTimeAsync(3000)
  await vi.waitFor(() => expect(screen.result).toBe(true))
})
