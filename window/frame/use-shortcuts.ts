import { useEffect, useRef } from 'react'
import { getShortcutKey } from '../ui/shortcut-key.ts'

/** The action of each key, which has to be pressed together with Control or Command. Both work on every platform. */
type Shortcuts = Partial<Record<string, () => void>>

/** Calls the action of a pressed shortcut, and keeps the browser from handling that shortcut itself. */
export function useShortcuts(shortcuts: Shortcuts): void {
  const latestShortcuts = useRef(shortcuts)
  useEffect(() => {
    latestShortcuts.current = shortcuts
  })
  useEffect(() => {
    const handleKeyDown = (event: KeyboardEvent) => {
      const hasModifier = event.metaKey || event.ctrlKey
      const action = latestShortcuts.current[getShortcutKey(event)]
      if (!hasModifier || !action) return
      event.preventDefault()
      action()
    }
    window.addEventListener('keydown', handleKeyDown)
    return () => window.removeEventListener('keydown', handleKeyDown)
  }, [])
}
