import { onAppStateChanged, recomputeAppState } from '../app-state/app-state.ts'
import { setJournalUpdateState } from '../app-state/journal-update.ts'

/**
 * Sync will upgrade the stored ciphertext of older journals while the window waits. Until it can, the upgrade is put off,
 * or nobody would get past that wait.
 */
export function deferJournalUpdates(): () => void {
  return onAppStateChanged(({ appState }) => {
    if (appState !== 'APP_UPDATING') return
    setJournalUpdateState('deferred')
    recomputeAppState()
  })
}
