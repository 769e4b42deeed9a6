import { useEffect, useState } from 'react'

const REST_MS = 3000

/** Whether what opens by itself may open, once it is due: whoever is writing would lose the next words to it. */
export function useRestingHands(isDue: boolean): boolean {
  const [areResting, setResting] = useState(false)
  useEffect(() => {
    if (!isDue) return
    let timer: ReturnType<typeof setTimeout>
    const wait = () => {
      clearTimeout(timer)
      timer = setTimeout(() => setResting(true), REST_MS)
    }
    wait()
    window.addEventListener('keydown', wait, true)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('keydown', wait, true)
      setResting(false)
    }
  }, [isDue])
  return areResting
}
