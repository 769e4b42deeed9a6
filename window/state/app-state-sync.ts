/** Keeps the store on what the main process says. */

import type { ServiceStatus } from '#shared/app-state.ts'
import { useAppStore } from './app-store.ts'

const store = useAppStore.getState

/** Answers a function that ends it. */
export function startAppStateSync(): () => void {
  void loadInitialAppState()
  return globalThis.appState?.onStateChanged((snapshot) => store().updateFromMainProcess(snapshot)) ?? (() => {})
}

/** Ends with an initialised store in any case, so that the window never waits for ever. */
async function loadInitialAppState(): Promise<void> {
  if (!globalThis.appState) {
    console.warn("[AppState] The bridge's app-state object is missing")
    store().setInitialized()
    return
  }
  try {
    store().updateFromMainProcess(await appState.getState())
  } catch (error) {
    console.error('[AppState] Failed to get initial state', error)
    store().setInitialized()
  }
}

/** Asks for one check now; a change also arrives as a new snapshot. */
export async function requestServiceStatusRefresh(): Promise<ServiceStatus> {
  return globalThis.appState?.refreshServiceStatus() ?? { hasInternet: false, isSupabaseAvailable: false }
}
