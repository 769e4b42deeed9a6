import { useCallback, useState } from 'react'

/** Like `useState` for a boolean, but `localStorage` keeps the value for the next start. */
export function useStoredFlag(key: string, defaultValue: boolean): [boolean, (flag: boolean) => void] {
  const [flag, setFlag] = useState(() => readStoredFlag(key, defaultValue))
  const setAndStoreFlag = useCallback(
    (newValue: boolean) => {
      setFlag(newValue)
      try {
        localStorage.setItem(key, String(newValue))
      } catch {
        // Ignore the error. The new value still takes effect, and is only lost at the next start.
      }
    },
    [key],
  )
  return [flag, setAndStoreFlag]
}

function readStoredFlag(key: string, defaultValue: boolean): boolean {
  try {
    const storedText = localStorage.getItem(key)
    return storedText === null ? defaultValue : storedText === 'true'
  } catch {
    return defaultValue
  }
}
