/** The program's one window: how it opens, what closing it means, and what it hears of itself. */

import { isTrustedExternalUrl, schemeOf } from '#config/external-links.ts'
import { createLogger } from '#services/logging/logger.ts'
import { openExternal } from '#shell/external.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { hasUserCache, loadUserCache } from '../caches/user-cache.ts'
import { desktop } from '../desktop.ts'
import { notifyWindow, registerNoticeWindow } from '../ipc/notices.ts'
import { isQuitAuthorized, quit, requestShutdown } from '../shutdown/coordinator.ts'
import { savePendingEdits } from '../shutdown/pending-edits.ts'
import { isUpdateInstallInProgress } from '../updater/app-update.ts'
import { logFaults } from './page-faults.ts'
import { useDevServer, waitForDevServer } from './pages.ts'
import { offerSpellings } from './spelling.ts'

const log = createLogger('WindowManager')

/** A page that dies again right after it was brought back would go on so for ever. */
const RELOAD_PAUSE_MS = 10_000

let mainWindow: ShellWindow | null = null
let opening: Promise<ShellWindow | null> | null = null

export const getMainWindow = () => mainWindow

/** Answers the window that is there, or opens it. Null when it was closed before it stood. */
export function createWindow(): Promise<ShellWindow | null> {
  if (mainWindow) return Promise.resolve(mainWindow)
  opening ??= openWindow().finally(() => {
    opening = null
  })
  return opening
}

async function openWindow(): Promise<ShellWindow | null> {
  if (useDevServer) await waitForDevServer()
  const window = await desktop().createWindow(`/${designPreviewQuery()}#${firstPage()}`, { fullscreen: true })
  if (window.isDestroyed) return null
  mainWindow = window
  const forget = registerNoticeWindow(window)
  window.on('closed', () => {
    forget()
    mainWindow = null
  })
  decideWhatClosingMeans(window)
  keepPageAlive(window)
  keepPageInformed(window)
  watchLinks(window)
  logFaults(window)
  window.on('misspelled-word', (click) => void offerSpellings(window, click))
  return window
}

/** Whoever has a journal here whose keys can't be read signs in, and doesn't sign up. */
const firstPage = () => (hasUserCache() && !loadUserCache() ? '/sign-in' : '/')

/** The designs of the first steps can be looked at without an account. */
function designPreviewQuery(): string {
  return useDevServer && process.env.ORVALE_DESIGN_PREVIEW === 'onboarding' ? '?design-preview=onboarding' : ''
}

function decideWhatClosingMeans(window: ShellWindow) {
  window.on('close', (request) => {
    if (isQuitAuthorized() || isUpdateInstallInProgress()) return
    request.preventDefault()
    void requestShutdown(process.platform === 'darwin' ? 'hide_and_lock' : 'quit', { sourceWindow: window })
  })
  window.on('quit', quit)
}

function keepPageAlive(window: ShellWindow) {
  const reload = () => window.reload().catch((error) => log.error('The page could not be reloaded', { error }))
  const saveAndReload = async () => {
    if (await savePendingEdits(window)) await reload()
  }
  window.on('reload', () => void saveAndReload())
  let lastReload = 0
  window.on('crashed', () => {
    log.error('The page died')
    const pause = Math.max(0, lastReload + RELOAD_PAUSE_MS - Date.now())
    setTimeout(() => {
      lastReload = Date.now()
      if (!window.isDestroyed) void reload()
    }, pause)
  })
}

function keepPageInformed(window: ShellWindow) {
  const sendWindowState = () => notifyWindow(window, 'window:state', window.state)
  window.on('state', sendWindowState)
  window.on('loaded', sendWindowState)
}

function watchLinks(window: ShellWindow) {
  window.on('navigation-blocked', (url) => {
    log.warn('Blocked unexpected navigation attempt', { scheme: schemeOf(url) })
  })
  window.on('open-blocked', (url) => {
    if (!isTrustedExternalUrl(url)) {
      log.warn('Blocked unexpected window.open attempt', { scheme: schemeOf(url) })
      return
    }
    openExternal(url).catch((error) => log.error('A link could not be opened', { error }))
  })
}
