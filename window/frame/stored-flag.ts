import { useCallback, useState } from 'react'

/** A choice of the user that the window finds again at its next start. */
export function useStoredFlag(key: string, initially: boolean): [boolean, (flag: boolean) => void] {
  const [flag, setFlag] = useState(() => readFlag(key, initially))
  const change = useCallback(
    (next: boolean) => {
      setFlag(next)
      try {
        localStorage.setItem(key, String(next))
      } catch {
        // Forgotten with the next start, and no reason to disturb anyone.
      }
    },
    [key],
  )
  return [flag, change]
}

function readFlag(key: string, initially: boolean): boolean {
  try {
    return (localStorage.getItem(key) ?? String(initially)) === 'true'
  } catch {
    return initially
  }
}
