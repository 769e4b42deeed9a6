import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { collapseLineBreaks, DISPLAY_NAME_MAX_LENGTH } from '#shared/settings.ts'
import { useSettings } from '../data/settings.ts'
import { addPendingEditsSaver } from '../state/pending-edits.ts'

const SAVE_DELAY_MS = 600

/** Saves the display name when the user stops typing, leaves the field or leaves the settings. */
export function useDisplayNameField() {
  const { settings, updateSettings } = useSettings()
  const savedName = settings?.display_name ?? ''
  const { text, changeText, markAsSaved } = useEditedText(savedName)
  const { saveName, failedName, forgetFailure } = useNameSaver(async (name) => {
    await updateSettings({ display_name: name })
    markAsSaved(name)
  })

  const name = collapseLineBreaks(text)
  const isValid = name.length >= 1 && name.length <= DISPLAY_NAME_MAX_LENGTH
  const shouldSave = isValid && name !== savedName && name !== failedName
  const saveImmediately = useDelayedSave(shouldSave ? name : null, saveName)

  return {
    text,
    hasFailed: failedName !== null,
    change(newText: string) {
      changeText(newText)
      forgetFailure()
    },
    saveImmediately,
  }
}

/**
 * Tracks the text in the field. A name that was changed on another device is shown, but never replaces what the user is
 * typing.
 */
function useEditedText(savedName: string) {
  const [text, setText] = useState(savedName)
  const latestText = useRef(text)
  const isEdited = useRef(false)

  useEffect(() => {
    if (isEdited.current) return
    latestText.current = savedName
    setText(savedName)
  }, [savedName])

  return {
    text,
    changeText(newText: string) {
      latestText.current = newText
      isEdited.current = collapseLineBreaks(newText) !== savedName
      setText(newText)
    },
    markAsSaved(name: string) {
      if (collapseLineBreaks(latestText.current) === name) isEdited.current = false
    },
  }
}

/**
 * Saves one name at a time. A name that couldn't be saved is returned as `failedName`. It isn't sent again until the
 * user has changed it.
 */
function useNameSaver(save: (name: string) => Promise<void>) {
  const [failedName, setFailedName] = useState<string | null>(null)
  const [saveName] = useState(() =>
    createLatestValueSaver(async (name: string) => {
      setFailedName(null)
      try {
        await save(name)
      } catch (error) {
        console.error('Failed to save display name:', error)
        setFailedName(name)
      }
    }),
  )
  return { saveName, failedName, forgetFailure: () => setFailedName(null) }
}

/**
 * Saves `unsavedValue` when it hasn't changed for a while, when the component is removed, and before the journal
 * closes. Does nothing if it is null. Returns a function that saves it immediately.
 */
function useDelayedSave(unsavedValue: string | null, save: (value: string) => Promise<void>): () => void {
  const saveNow = useRef(async () => {})
  useEffect(() => {
    saveNow.current = async () => {
      if (unsavedValue !== null) await save(unsavedValue)
    }
    const timer = setTimeout(() => void saveNow.current(), SAVE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [unsavedValue, save])

  useSaveBeforeClosing(saveNow)
  return useCallback(() => void saveNow.current(), [])
}

/** Saves when the component is removed, and before the journal closes. */
function useSaveBeforeClosing(saveNow: RefObject<() => Promise<void>>): void {
  useEffect(() => {
    const removeSaver = addPendingEditsSaver(() => saveNow.current())
    return () => {
      removeSaver()
      void saveNow.current()
    }
  }, [saveNow])
}

/**
 * Returns a function that saves one value at a time. If it is called several times while a value is being saved, only
 * the newest of these values is saved afterwards.
 */
function createLatestValueSaver<Value>(save: (value: Value) => Promise<void>): (value: Value) => Promise<void> {
  let waiting: { value: Value } | null = null
  let runningSaves: Promise<void> | null = null

  async function saveUntilNothingIsWaiting() {
    while (waiting) {
      const { value } = waiting
      waiting = null
      await save(value)
    }
    runningSaves = null
  }

  return (value) => {
    waiting = { value }
    runningSaves ??= saveUntilNothingIsWaiting()
    return runningSaves
  }
}
