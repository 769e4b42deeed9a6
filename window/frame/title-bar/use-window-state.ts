import { useEffect, useState } from 'react'
import type { WindowState } from '#shared/window-state.ts'
import { defaultWindowState, getShellApi, isMacPlatform, isWindowsPlatform } from '../platform.ts'

/** So that the title bar of the next screen starts from what the last one knew. */
let cachedWindowState = defaultWindowState

export function useWindowState() {
  const [windowState, setWindowState] = useState(cachedWindowState)

  useEffect(() => {
    const shell = getShellApi()
    if (!shell) return
    let isMounted = true
    const apply = (state: WindowState) => {
      cachedWindowState = state
      if (isMounted) setWindowState(state)
    }
    const unsubscribe = shell.onWindowStateChange(apply)
    shell.getWindowState().then(apply, () => {})
    return () => {
      isMounted = false
      unsubscribe()
    }
  }, [])

  return {
    windowState,
    isMac: isMacPlatform,
    isWindows: isWindowsPlatform,
    /** The system's window buttons lie over the page's top left corner. */
    needsMacTrafficLightInset: isMacPlatform && !windowState.isFullScreen,
  }
}
