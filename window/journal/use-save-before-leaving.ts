import { useBlocker } from '@tanstack/react-router'
import type { Autosave } from './autosave.ts'

/**
 * Saves the text before the user goes to another page, and stays on this page if that fails. Closing the window is
 * handled separately, in `pending-edits.ts`.
 */
export function useSaveBeforeLeaving(autosave: Autosave): void {
  useBlocker({
    enableBeforeUnload: false,
    async shouldBlockFn({ current, next }) {
      const isSameDay = getDateParameter(next.search) === getDateParameter(current.search)
      const staysOnPage = next.pathname === current.pathname && isSameDay
      if (staysOnPage || autosave.state.isSettled) return false
      try {
        await autosave.saveText()
        return false
      } catch {
        return true
      }
    },
  })
}

const getDateParameter = (search: object) => (search as { date?: string }).date
