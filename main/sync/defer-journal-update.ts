import { getAppState, onAppStateChanged, recomputeAppState } from '../app-state/app-state.ts'
import { setJournalUpdateState } from '../app-state/journal-update.ts'

/**
 * Sync will upgrade the stored ciphertext of older journals while the window waits. Until it can, the upgrade is put off,
 * or nobody would get past that wait. The state changes in a later turn: from inside the notice the windows would hear
 * the older state last.
 */
export function deferJournalUpdates(): () => void {
  return onAppStateChanged(({ appState }) => {
    if (appState === 'APP_UPDATING') setImmediate(deferNow)
  })
}

function deferNow(): void {
  if (getAppState().appState !== 'APP_UPDATING') return
  setJournalUpdateState('deferred')
  recomputeAppState()
}
