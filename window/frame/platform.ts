import type { ShellApi } from '#shared/bridge/apis.ts'
import type { WindowState } from '#shared/window-state.ts'

/**
 * Returns the API that controls the window, for example to close it. Undefined if the page is opened in an ordinary
 * browser.
 */
export const getShellApi = (): ShellApi | undefined => globalThis.shellAPI

export const isMacPlatform = getShellApi()?.platform === 'darwin'
export const isWindowsPlatform = getShellApi()?.platform === 'win32'

/** Used until the main process has reported the real state. */
export const defaultWindowState: WindowState = { isMaximized: false, isFullScreen: false, isFocused: true }

/** Returns the text for a shortcut on this platform, such as "⌘K" or "Ctrl+K". */
export const shortcutLabel = (key: string) => (isMacPlatform ? `⌘${key}` : `Ctrl+${key}`)
