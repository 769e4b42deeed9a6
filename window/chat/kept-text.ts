import { useCallback, useEffect, useRef, useState } from 'react'

/** A text that the journal keeps while it is typed. `read` and `save` have to stay the same functions. */
export function useKeptText(read: () => Promise<string>, save: (text: string) => void) {
  const [text, setText] = useState('')
  const latest = useRef(text)
  const show = useCallback((next: string) => {
    latest.current = next
    setText(next)
  }, [])
  const write = useCallback(
    (next: string) => {
      show(next)
      save(next)
    },
    [show, save],
  )

  useEffect(() => {
    let isAwaited = true
    read().then(
      (kept) => isAwaited && kept && write(joinTexts(kept, latest.current)),
      () => {},
    )
    return () => {
      isAwaited = false
    }
  }, [read, write])

  return { text, latest, show, write }
}

/** What comes back, before what was typed meanwhile. */
export const joinTexts = (...texts: string[]) => texts.filter(Boolean).join(' ')
