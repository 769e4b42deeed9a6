import { useRef, useState } from 'react'

/** Answers what to tell the user when it failed. */
type Work = () => Promise<string | undefined>

/** The work behind a form's button: one piece at a time, and what went wrong with the last. */
export function useTask() {
  const [isRunning, setRunning] = useState(false)
  const [error, setError] = useState<string>()
  // Two quick presses of Enter both come before the button is drawn disabled.
  const isBusy = useRef(false)

  async function run(work: Work): Promise<void> {
    if (isBusy.current) return
    isBusy.current = true
    setRunning(true)
    setError(undefined)
    try {
      setError(await work())
    } finally {
      isBusy.current = false
      setRunning(false)
    }
  }

  return { isRunning, error, setError, run }
}
