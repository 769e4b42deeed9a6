/** Opens the program's only window and handles its events. */

import { getUrlScheme, isTrustedExternalUrl } from '#config/external-links.ts'
import { createLogger } from '#services/logging/logger.ts'
import { openExternal } from '#shell/external.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { hasUserCache, loadUserCache } from '../caches/user-cache.ts'
import { desktop } from '../desktop.ts'
import { notifyWindow, registerNoticeWindow } from '../ipc/notices.ts'
import { isQuitAuthorized, requestQuit, requestShutdown } from '../shutdown/coordinator.ts'
import { savePendingEdits } from '../shutdown/pending-edits.ts'
import { isUpdateInstallInProgress } from '../updater/app-update.ts'
import { logPageErrors } from './page-errors.ts'
import { useDevServer, waitForDevServer } from './pages.ts'
import { sendSpellingSuggestions } from './spelling.ts'

const log = createLogger('WindowManager')

/**
 * Minimum time between two reloads of a crashed page. Without it, a page that always crashes would be reloaded without
 * a pause.
 */
const MIN_RELOAD_INTERVAL_MS = 10_000

let mainWindow: ShellWindow | null = null
let openingWindow: Promise<ShellWindow | null> | null = null

export const getMainWindow = () => mainWindow

/**
 * Returns the program's window, and opens it if necessary. Returns null if the user closes the window before its page
 * loads.
 */
export function createWindow(): Promise<ShellWindow | null> {
  if (mainWindow) return Promise.resolve(mainWindow)
  openingWindow ??= openWindow().finally(() => {
    openingWindow = null
  })
  return openingWindow
}

async function openWindow(): Promise<ShellWindow | null> {
  if (useDevServer) await waitForDevServer()
  const window = await desktop().createWindow(`/${getDesignPreviewQuery()}#${getInitialRoute()}`, { fullscreen: true })
  if (window.isDestroyed) return null
  mainWindow = window
  const stopNotices = registerNoticeWindow(window)
  window.on('closed', () => {
    stopNotices()
    mainWindow = null
  })
  handleCloseAndQuit(window)
  handleReloadShortcut(window)
  reloadAfterCrash(window)
  registerWindowStateListeners(window)
  handleBlockedLinks(window)
  logPageErrors(window)
  window.on('misspelled-word', (click) => void sendSpellingSuggestions(window, click))
  return window
}

/**
 * Returns the route of the first screen. If the user cache exists but can't be read, the user already has an account,
 * so the page begins with the sign-in.
 */
function getInitialRoute(): string {
  const isUserCacheUnreadable = hasUserCache() && loadUserCache() === null
  return isUserCacheUnreadable ? '/sign-in' : '/'
}

/** Returns the query that makes the page show the onboarding without an account. Only for development. */
function getDesignPreviewQuery(): string {
  return useDevServer && process.env.ORVALE_DESIGN_PREVIEW === 'onboarding' ? '?design-preview=onboarding' : ''
}

function handleCloseAndQuit(window: ShellWindow) {
  window.on('close', (request) => {
    if (isQuitAuthorized() || isUpdateInstallInProgress()) return
    request.preventDefault()
    void requestShutdown(process.platform === 'darwin' ? 'hide_and_lock' : 'quit', { sourceWindow: window })
  })
  window.on('quit', requestQuit)
}

function handleReloadShortcut(window: ShellWindow) {
  const saveAndReload = async () => {
    if (await savePendingEdits(window)) await reloadPage(window)
  }
  window.on('reload', () => void saveAndReload())
}

function reloadAfterCrash(window: ShellWindow) {
  let lastReloadMs = 0
  window.on('crashed', () => {
    log.error('The page died')
    const nextReloadMs = lastReloadMs + MIN_RELOAD_INTERVAL_MS
    const delayMs = Math.max(0, nextReloadMs - Date.now())
    setTimeout(() => {
      lastReloadMs = Date.now()
      if (!window.isDestroyed) void reloadPage(window)
    }, delayMs)
  })
}

const reloadPage = (window: ShellWindow) =>
  window.reload().catch((error) => log.error('The page could not be reloaded', { error }))

function registerWindowStateListeners(window: ShellWindow) {
  const sendWindowState = () => notifyWindow(window, 'window:state', window.state)
  window.on('state', sendWindowState)
  window.on('loaded', sendWindowState)
}

function handleBlockedLinks(window: ShellWindow) {
  window.on('navigation-blocked', (url) => {
    log.warn('Blocked unexpected navigation attempt', { scheme: getUrlScheme(url) })
  })
  window.on('open-blocked', (url) => {
    if (!isTrustedExternalUrl(url)) {
      log.warn('Blocked unexpected window.open attempt', { scheme: getUrlScheme(url) })
      return
    }
    openExternal(url).catch((error) => log.error('A link could not be opened', { error }))
  })
}
