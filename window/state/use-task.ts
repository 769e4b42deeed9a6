import { useRef, useState } from 'react'

/** Returns an error message for the user if the task has failed. */
type Task = () => Promise<string | undefined>

/**
 * Runs a task when the user presses a button. Further presses are ignored until the task has finished. Also returns the
 * error message of the last task.
 */
export function useTask() {
  const [isRunning, setRunning] = useState(false)
  const [error, setError] = useState<string>()
  // Unlike `isRunning`, this changes immediately. A second press of Enter can come before React renders the disabled
  // button.
  const isBusy = useRef(false)

  async function run(task: Task): Promise<void> {
    if (isBusy.current) return
    isBusy.current = true
    setRunning(true)
    setError(undefined)
    try {
      const errorMessage = await task()
      setError(errorMessage)
    } finally {
      isBusy.current = false
      setRunning(false)
    }
  }

  return { isRunning, error, setError, run }
}
