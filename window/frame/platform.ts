import type { ShellApi } from '#shared/bridge/apis.ts'
import type { WindowState } from '#shared/window-state.ts'

/** The desktop around the page. Nothing when the page is opened without one. */
export const getShellApi = (): ShellApi | undefined => globalThis.shellAPI

export const isMacPlatform = getShellApi()?.platform === 'darwin'
export const isWindowsPlatform = getShellApi()?.platform === 'win32'

/** What holds until the desktop has said otherwise. */
export const defaultWindowState: WindowState = { isMaximized: false, isFullScreen: false, isFocused: true }

/** How a shortcut is written on this platform's keys. */
export const shortcutLabel = (key: string) => (isMacPlatform ? `⌘${key}` : `Ctrl+${key}`)
