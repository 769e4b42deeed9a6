/** Keeps the store on what the main process says. */
import { useEffect } from 'react'
import type { ServiceStatus } from '#shared/app-state.ts'
import { useAppStore } from './app-store.ts'

const store = useAppStore.getState

/** Ends with an initialised store in any case, so that the window never waits for ever. */
export async function loadInitialAppState({ logErrors = false, logMissingBridge = false } = {}): Promise<void> {
  if (!globalThis.appState) {
    if (logMissingBridge) console.warn("[AppState] The bridge's app-state object is missing")
    store().setInitialized()
    return
  }
  try {
    store().updateFromMainProcess(await appState.getState())
  } catch (error) {
    if (logErrors) console.error('[AppState] Failed to get initial state', error)
    store().setInitialized()
  }
}

export function subscribeAppStateChanges(): () => void {
  return globalThis.appState?.onStateChanged((snapshot) => store().updateFromMainProcess(snapshot)) ?? (() => {})
}

export function startAppStateSync(): () => void {
  void loadInitialAppState({ logErrors: true, logMissingBridge: true })
  return subscribeAppStateChanges()
}

export function useAppStateSync() {
  useEffect(() => {
    void loadInitialAppState()
    return subscribeAppStateChanges()
  }, [])
  return { appState: useAppStore((state) => state.appState) }
}

/** Asks for one check now; a change also arrives as a new snapshot. */
export async function requestServiceStatusRefresh(): Promise<ServiceStatus> {
  return globalThis.appState?.refreshServiceStatus() ?? { hasInternet: false, isSupabaseAvailable: false }
}
