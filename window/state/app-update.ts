import { useEffect, useState } from 'react'
import type { AppUpdateState } from '#shared/app-update.ts'

const NO_UPDATE: AppUpdateState = { status: 'idle', version: null, mandatory: false }

interface AppUpdate {
  state: AppUpdateState
  /** False until the main process has responded or the request has failed. */
  isInitialized: boolean
  /** Returns whether a download or an installation was started. */
  retry(): Promise<boolean>
}

export function useAppUpdateState(): AppUpdate {
  const [state, setState] = useState(NO_UPDATE)
  const [isInitialized, setInitialized] = useState(!globalThis.appUpdate)

  useEffect(() => {
    if (!globalThis.appUpdate) return
    let isMounted = true
    const updateState = (next: AppUpdateState) => {
      if (isMounted) setState(next)
    }
    const unsubscribe = appUpdate.onStateChanged(updateState)
    appUpdate
      .getState()
      .then(updateState, () => {})
      .finally(() => {
        if (isMounted) setInitialized(true)
      })
    return () => {
      isMounted = false
      unsubscribe()
    }
  }, [])

  return { state, isInitialized, retry: retryMandatoryUpdate }
}

const retryMandatoryUpdate = () => appUpdate.retryMandatoryUpdate().catch(() => false)

/** Returns whether an optional update has been downloaded, and a function that asks the user whether to install it. */
export function useAppUpdateReady() {
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    if (!globalThis.appUpdate) return
    const unsubscribe = appUpdate.onReadyChanged(setReady)
    appUpdate.isReady().then(setReady, () => {})
    return unsubscribe
  }, [])
  return { isReady, requestInstallation }
}

const requestInstallation = () => appUpdate.requestInstallation().catch(() => false)
