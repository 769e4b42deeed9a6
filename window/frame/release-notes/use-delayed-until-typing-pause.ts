import { useEffect, useState } from 'react'

const TYPING_PAUSE_MS = 3000

/**
 * Returns true as soon as `isDue` is true and no key has been pressed for three seconds. Use this for dialogs that open
 * by themselves. They take the focus, so a user who is typing would lose the next words.
 */
export function useDelayedUntilTypingPause(isDue: boolean): boolean {
  const [hasTypingPaused, setTypingPaused] = useState(false)
  useEffect(() => {
    if (!isDue) return
    let timer: ReturnType<typeof setTimeout>
    const restartTimer = () => {
      clearTimeout(timer)
      timer = setTimeout(() => setTypingPaused(true), TYPING_PAUSE_MS)
    }
    restartTimer()
    window.addEventListener('keydown', restartTimer, true)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('keydown', restartTimer, true)
      setTypingPaused(false)
    }
  }, [isDue])
  return hasTypingPaused
}
