import { useCallback, useEffect, useRef, useState } from 'react'

/** A text that the journal keeps while it is typed. `read` and `save` have to stay the same functions. */
export function useKeptText(read: () => Promise<string>, save: (text: string) => void) {
  const [text, setText] = useState('')
  const latest = useRef(text)
  /** Saved before, what is typed at once would take the place of what was kept. */
  const isRead = useRef(false)
  const show = useCallback((next: string) => {
    latest.current = next
    setText(next)
  }, [])
  const write = useCallback(
    (next: string) => {
      show(next)
      if (isRead.current) save(next)
    },
    [show, save],
  )

  useEffect(() => {
    let isShown = true
    const join = (kept: string) => {
      const whole = appendTypedText(kept, latest.current)
      // Whoever has left by now had typed it all the same.
      if (latest.current) save(whole)
      if (isShown) show(whole)
      isRead.current = true
    }
    read().then(join, () => join(''))
    return () => {
      isShown = false
    }
  }, [read, save, show])

  /** Once it has been changed elsewhere. */
  const readAgain = useCallback(() => {
    if (isRead.current) read().then(show, () => {})
  }, [read, show])

  return { text, latest, write, readAgain }
}

/** What comes back stands before what was typed meanwhile. The editor ends each text with a line break. */
export const appendTypedText = (back: string, typed: string) => [back.trimEnd(), typed].filter(Boolean).join(' ')
