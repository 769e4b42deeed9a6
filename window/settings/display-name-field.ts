import { useEffect, useRef, useState } from 'react'
import { collapseLineBreaks, DISPLAY_NAME_MAX_LENGTH } from '#shared/settings.ts'
import { useSettings } from '../data/settings.ts'
import { addPendingEditsSaver } from '../state/pending-edits.ts'

const SAVE_DELAY_MS = 600

/** Saves the display name when the user stops typing, leaves the field or leaves the settings. */
export function useDisplayNameField() {
  const { settings, updateSettings } = useSettings()
  const savedName = settings?.display_name ?? ''
  const [text, setText] = useState(savedName)
  /** The name that couldn't be saved. It isn't sent again until the user has changed it. */
  const [failedName, setFailedName] = useState<string | null>(null)
  const isEdited = useRef(false)
  const latestText = useRef(text)

  // Show a name that was changed on another device, but never replace what the user is typing.
  useEffect(() => {
    if (isEdited.current) return
    latestText.current = savedName
    setText(savedName)
  }, [savedName])

  const [save] = useState(() =>
    saveOneAtATime(async (name: string) => {
      setFailedName(null)
      try {
        await updateSettings({ display_name: name })
        if (collapseLineBreaks(latestText.current) === name) isEdited.current = false
      } catch (error) {
        console.error('Failed to save display name:', error)
        setFailedName(name)
      }
    }),
  )

  const name = collapseLineBreaks(text)
  const isValid = name.length >= 1 && name.length <= DISPLAY_NAME_MAX_LENGTH
  const unsavedName = isValid && name !== savedName && name !== failedName ? name : null
  const saveNow = useRef(async () => {})
  useEffect(() => {
    saveNow.current = async () => {
      if (unsavedName !== null) await save(unsavedName)
    }
    const timer = setTimeout(() => void saveNow.current(), SAVE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [unsavedName, save])
  useEffect(() => {
    const removeSaver = addPendingEditsSaver(() => saveNow.current())
    return () => {
      removeSaver()
      void saveNow.current()
    }
  }, [])

  return {
    text,
    hasFailed: failedName !== null,
    change(newText: string) {
      latestText.current = newText
      isEdited.current = collapseLineBreaks(newText) !== savedName
      setText(newText)
      setFailedName(null)
    },
    saveImmediately: () => void saveNow.current(),
  }
}

/**
 * Returns a function that calls `save`, but never twice at the same time. While a value is being saved, only the newest
 * of the following values waits to be saved next.
 */
function saveOneAtATime<Value>(save: (value: Value) => Promise<void>): (value: Value) => Promise<void> {
  let nextSave: { value: Value } | null = null
  let runningSaves: Promise<void> | null = null

  async function saveUntilDone() {
    while (nextSave) {
      const { value } = nextSave
      nextSave = null
      await save(value)
    }
    runningSaves = null
  }
  return (value) => {
    nextSave = { value }
    runningSaves ??= saveUntilDone()
    return runningSaves
  }
}
