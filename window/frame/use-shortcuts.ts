import { useEffect, useRef } from 'react'
import { shortcutKey } from '../ui/shortcut-key.ts'

/** By key, each pressed together with the command or the control key, on every platform. */
type Shortcuts = Partial<Record<string, () => void>>

/** Such a key does nothing else while it has an action here. */
export function useShortcuts(shortcuts: Shortcuts): void {
  const current = useRef(shortcuts)
  useEffect(() => {
    current.current = shortcuts
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      const act = (event.metaKey || event.ctrlKey) && current.current[shortcutKey(event)]
      if (!act) return
      event.preventDefault()
      act()
    }
    window.addEventListener('keydown', listen)
    return () => window.removeEventListener('keydown', listen)
  }, [])
}
