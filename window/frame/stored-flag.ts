import { useCallback, useState } from 'react'

/** Like `useState` for a boolean, but `localStorage` keeps the value for the next start. */
export function useStoredFlag(key: string, defaultValue: boolean): [boolean, (flag: boolean) => void] {
  const [flag, setFlag] = useState(() => readFlag(key, defaultValue))
  const change = useCallback(
    (newValue: boolean) => {
      setFlag(newValue)
      try {
        localStorage.setItem(key, String(newValue))
      } catch {
        // The value is only lost at the next start, which doesn't deserve an error message.
      }
    },
    [key],
  )
  return [flag, change]
}

function readFlag(key: string, defaultValue: boolean): boolean {
  try {
    return (localStorage.getItem(key) ?? String(defaultValue)) === 'true'
  } catch {
    return defaultValue
  }
}
