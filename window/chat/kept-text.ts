import { useCallback, useEffect, useRef, useState } from 'react'

/**
 * Stores a text in the journal while the user types it, and restores it when the view opens again. `load` and `save`
 * must be the same functions in every render.
 */
export function useKeptText(load: () => Promise<string>, save: (text: string) => void) {
  const [text, setText] = useState('')
  const latestText = useRef(text)
  /** Whether the stored text has been loaded. Saving earlier would overwrite it with the first typed letter. */
  const isLoaded = useRef(false)
  const updateText = useCallback((next: string) => {
    latestText.current = next
    setText(next)
  }, [])
  const write = useCallback(
    (next: string) => {
      updateText(next)
      if (isLoaded.current) save(next)
    },
    [updateText, save],
  )

  useEffect(() => {
    let isMounted = true
    const restoreText = (storedText: string) => {
      const completeText = appendTypedText(storedText, latestText.current)
      // Save what was typed while loading, even if the view has been closed since.
      if (latestText.current) save(completeText)
      if (isMounted) updateText(completeText)
      isLoaded.current = true
    }
    load().then(restoreText, () => restoreText(''))
    return () => {
      isMounted = false
    }
  }, [load, save, updateText])

  /** Loads the stored text again. Call this when another view may have changed it. */
  const reload = useCallback(() => {
    if (isLoaded.current) load().then(updateText, () => {})
  }, [load, updateText])

  return { text, latestText, write, reload }
}

/**
 * Returns the restored text, followed by what the user has typed before it was restored. The editor ends every text
 * with a line break, which is removed between them.
 */
export const appendTypedText = (restoredText: string, typedText: string) =>
  [restoredText.trimEnd(), typedText].filter(Boolean).join(' ')
