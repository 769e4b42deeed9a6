import { useEffect, useRef, useState } from 'react'
import { collapseLineBreaks, DISPLAY_NAME_MAX_LENGTH } from '#shared/settings.ts'
import { useSettings } from '../data/settings.ts'
import { addPendingEditsSaver } from '../state/pending-edits.ts'

const SAVE_DELAY_MS = 600

/** The name is saved as one pauses, leaves the field, or leaves the screen. */
export function useDisplayNameField() {
  const { settings, updateSettings } = useSettings()
  const saved = settings?.display_name ?? ''
  const [text, setText] = useState(saved)
  /** A name that could not be saved is not sent again before it changes. */
  const [failed, setFailed] = useState<string | null>(null)
  const isEdited = useRef(false)
  const latest = useRef(text)

  // The name may also come from another device, but never under the hands of who is typing.
  useEffect(() => {
    if (isEdited.current) return
    latest.current = saved
    setText(saved)
  }, [saved])

  const [save] = useState(() =>
    oneAfterAnother(async (name: string) => {
      setFailed(null)
      try {
        await updateSettings({ display_name: name })
        if (collapseLineBreaks(latest.current) === name) isEdited.current = false
      } catch (error) {
        console.error('Failed to save display name:', error)
        setFailed(name)
      }
    }),
  )

  const name = collapseLineBreaks(text)
  const isValid = name.length >= 1 && name.length <= DISPLAY_NAME_MAX_LENGTH
  const unsaved = isValid && name !== saved && name !== failed ? name : null
  const saveNow = useRef(async () => {})
  useEffect(() => {
    saveNow.current = async () => {
      if (unsaved !== null) await save(unsaved)
    }
    const timer = setTimeout(() => void saveNow.current(), SAVE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [unsaved, save])
  useEffect(() => {
    const forget = addPendingEditsSaver(() => saveNow.current())
    return () => {
      forget()
      void saveNow.current()
    }
  }, [])

  return {
    text,
    hasFailed: failed !== null,
    change(next: string) {
      latest.current = next
      isEdited.current = collapseLineBreaks(next) !== saved
      setText(next)
      setFailed(null)
    },
    leave: () => void saveNow.current(),
  }
}

/** Answers how to save a value: never two at once, and of what comes meanwhile only the newest. */
function oneAfterAnother<Value>(save: (value: Value) => Promise<void>): (value: Value) => Promise<void> {
  let waiting: { value: Value } | null = null
  let running: Promise<void> | null = null

  async function run() {
    while (waiting) {
      const { value } = waiting
      waiting = null
      await save(value)
    }
    running = null
  }
  return (value) => {
    waiting = { value }
    running ??= run()
    return running
  }
}
