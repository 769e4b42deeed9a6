import { useCallback, useEffect, useRef, useState } from 'react'

/**
 * Stores a text in the journal while the user types it, and restores it when the view opens again. `load` and `save`
 * must be the same functions in every render.
 */
export function useSavedDraft(load: () => Promise<string>, save: (text: string) => void) {
  const { text, latestText, updateText } = useTextState()
  /** Whether the stored text has been loaded. Saving earlier would overwrite it with the first typed letter. */
  const isLoaded = useRef(false)
  const write = useCallback(
    (next: string) => {
      updateText(next)
      if (isLoaded.current) save(next)
    },
    [updateText, save],
  )

  useEffect(() => {
    let isViewOpen = true
    const restoreText = (storedText: string) => {
      const textTypedWhileLoading = latestText.current
      const completeText = appendTypedText(storedText, textTypedWhileLoading)
      if (textTypedWhileLoading) save(completeText) // even if the view has been closed since
      if (isViewOpen) updateText(completeText)
      isLoaded.current = true
    }
    load().then(restoreText, () => restoreText(''))
    return () => {
      isViewOpen = false
    }
  }, [load, save, updateText])

  /** Loads the stored text again. Call this when another view may have changed it. */
  const reload = useCallback(() => {
    if (isLoaded.current) load().then(updateText, () => {})
  }, [load, updateText])

  return { text, latestText, write, reload }
}

/** A text as React state. `latestText` has the new text immediately, before the next render. */
function useTextState() {
  const [text, setText] = useState('')
  const latestText = useRef(text)
  const updateText = useCallback((nextText: string) => {
    latestText.current = nextText
    setText(nextText)
  }, [])
  return { text, latestText, updateText }
}

/**
 * Returns the restored text, followed by what the user had already typed. The restored text ends with a line break from
 * the editor, which is replaced by a space.
 */
export const appendTypedText = (restoredText: string, typedText: string) =>
  [restoredText.trimEnd(), typedText].filter(Boolean).join(' ')
