/** Keeps the app store up to date with the app state of the main process. */

import type { ServiceStatus } from '#shared/app-state.ts'
import { useAppStore } from './app-store.ts'

const getStore = useAppStore.getState

/** Loads the app state and listens for its changes. Returns a function that stops listening. */
export function startAppStateSync(): () => void {
  void loadInitialAppState()
  return globalThis.appState?.onStateChanged((snapshot) => getStore().updateFromMainProcess(snapshot)) ?? (() => {})
}

/**
 * Loads the app state into the store. If this fails, the store is marked as initialized nevertheless, because the
 * window shows only a spinner until then.
 */
async function loadInitialAppState(): Promise<void> {
  if (!globalThis.appState) {
    console.warn("[AppState] The bridge's app-state object is missing")
    getStore().setInitialized()
    return
  }
  try {
    getStore().updateFromMainProcess(await appState.getState())
  } catch (error) {
    console.error('[AppState] Failed to get initial state', error)
    getStore().setInitialized()
  }
}

/**
 * Checks now whether the internet and the backend can be reached. If the status has changed, the main process also
 * sends it to the store.
 */
export async function requestServiceStatusRefresh(): Promise<ServiceStatus> {
  return globalThis.appState?.refreshServiceStatus() ?? { hasInternet: false, isSupabaseAvailable: false }
}
