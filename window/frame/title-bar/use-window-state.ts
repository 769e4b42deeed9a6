import { useEffect, useState } from 'react'
import type { WindowState } from '#shared/window-state.ts'
import { defaultWindowState, getShellApi, isMacPlatform, isWindowsPlatform } from '../platform.ts'

/** The last known state. When another screen opens, its title bar starts with this state. */
let cachedWindowState = defaultWindowState

export function useWindowState() {
  const [windowState, setWindowState] = useState(cachedWindowState)

  useEffect(() => {
    const shell = getShellApi()
    if (!shell) return
    let isMounted = true
    const applyState = (state: WindowState) => {
      cachedWindowState = state
      if (isMounted) setWindowState(state)
    }
    const unsubscribe = shell.onWindowStateChange(applyState)
    shell.getWindowState().then(applyState, () => {})
    return () => {
      isMounted = false
      unsubscribe()
    }
  }, [])

  return {
    windowState,
    isMac: isMacPlatform,
    isWindows: isWindowsPlatform,
    /** Whether macOS draws its window buttons over the top left corner of the page. */
    needsMacTrafficLightInset: isMacPlatform && !windowState.isFullScreen,
  }
}
