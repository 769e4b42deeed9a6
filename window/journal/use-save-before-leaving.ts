import { useBlocker } from '@tanstack/react-router'
import type { Autosave } from './autosave.ts'

/** Leaves the page only with everything saved. Closing the window has its own way of asking. */
export function useSaveBeforeLeaving(autosave: Autosave): void {
  useBlocker({
    enableBeforeUnload: false,
    async shouldBlockFn({ current, next }) {
      const staysOnPage = next.pathname === current.pathname && dateOf(next.search) === dateOf(current.search)
      if (staysOnPage || autosave.state.isSettled) return false
      return autosave.saveText().then(
        () => false,
        () => true,
      )
    },
  })
}

const dateOf = (search: object) => (search as { date?: string }).date
