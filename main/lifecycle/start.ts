/** Starts the program and opens its window. The journal is opened later, when the user unlocks it. */

import { arch, platform, release } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { APP_VERSION, getAnalysisConfig, getSyncConfig, getSynthesisConfig, isDev } from '#config/environment.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { errorMessage } from '#services/logging/error-message.ts'
import { createLogger } from '#services/logging/logger.ts'
import { lockInstance } from '#shell/instance.ts'
import { registerLinkHandler } from '#shell/link-handler.ts'
import { initAnalysisManager } from '../analysis/analysis-manager.ts'
import { recomputeAppState, setDatabaseChecker, setFirstSyncChecker } from '../app-state/app-state.ts'
import { refreshServiceStatus, startServiceStatusMonitor } from '../app-state/service-status.ts'
import { initOnboardingCache } from '../caches/onboarding-cache.ts'
import { initUserCache } from '../caches/user-cache.ts'
import { isDatabaseInitialized, lockDatabase } from '../db/connection.ts'
import { startDatabaseMaintenance } from '../db-ops/database-maintenance.ts'
import { desktop } from '../desktop.ts'
import { setupIpcHandlers } from '../ipc-handlers/all.ts'
import { registerExternalLinkHandler } from '../ipc-handlers/shell.ts'
import { getWindowDataPath } from '../paths.ts'
import { isQuitAuthorized, quitOnSignal, requestQuit, waitForActiveRequest } from '../shutdown/coordinator.ts'
import { runCleanupSteps } from '../shutdown/run-cleanup-steps.ts'
import { hasSyncedOnce } from '../sync/cursors.ts'
import { initSyncManager } from '../sync/sync-manager.ts'
import { initSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { hasMandatoryAppUpdate, isUpdateInstallInProgress, setupDesktopAutoUpdater } from '../updater/app-update.ts'
import { createWindow } from '../window/main-window.ts'
import { forgetOwnSpellingWordsWhenLocked } from '../window/own-words.ts'
import { dispatchDeepLink, extractDeepLinkArg } from './deep-links.ts'
import { setupMetadataReporter } from './metadata-report.ts'
import { followSystemTimeZone } from './time-zone.ts'
import { setupWorkerLifecycle } from './workers.ts'

const log = createLogger('AppLifecycle')

/**
 * Milliseconds to wait before opening the window. As soon as the page opens, it asks for the app state and for the link
 * that has started the program. The delay gives the main process time to get both.
 */
const WINDOW_DELAY_MS = 500

/** If the browser ends twice within this time, it probably can't run on this machine, and the program gives up. */
const MIN_TIME_BETWEEN_BROWSER_EXITS_MS = 10_000

const args = process.argv.slice(2)
const isOnboardingDesignPreview = isDev && process.env.ORVALE_DESIGN_PREVIEW === 'onboarding'

export async function setupAppLifecycle(): Promise<void> {
  try {
    const isOnlyInstance = await lockInstance(getWindowDataPath(), args, dispatchDeepLinkIn)
    if (!isOnlyInstance) process.exit(0)

    registerExitHandlers()
    // Start the browser first, because this takes a moment. The other steps don't need it before they open the window.
    const browser = desktop().start().finally(logSystemVersions)
    await Promise.all([browser, isOnboardingDesignPreview ? openOnboardingPreview() : startServicesAndWindow()])
    dispatchDeepLinkIn(args)
  } catch (error) {
    await showStartErrorAndExit(error)
  }
}

/** Logs the versions of the program, the system and the browser. They help to understand a log that a user sends. */
function logSystemVersions() {
  const system = `${platform()} ${release()} ${arch()}`
  log.info('Orvale runs', { version: APP_VERSION, system, node: process.version, browser: desktop().browserVersion })
}

function dispatchDeepLinkIn(commandLineArgs: string[]) {
  const link = extractDeepLinkArg(commandLineArgs)
  if (link) dispatchDeepLink(link)
}

async function startServicesAndWindow(): Promise<void> {
  followSystemTimeZone()
  if (!isDev) await registerDeepLinkProtocol()

  initUserCache()
  initOnboardingCache()
  setDatabaseChecker(isDatabaseInitialized)
  setFirstSyncChecker(hasSyncedOnce)
  setupIpcHandlers()
  startDatabaseMaintenance()
  forgetOwnSpellingWordsWhenLocked()
  initSyncManager(getSyncConfig())
  analysisRequestPolicy.setConnectionCheck(refreshServiceStatus)
  initAnalysisManager(getAnalysisConfig())
  initSynthesisManager(getSynthesisConfig())

  const { hasInternet } = await startServiceStatusMonitor()
  await setupDesktopAutoUpdater({ hasInternet, runningVersion: APP_VERSION })
  if (!hasMandatoryAppUpdate()) {
    setupWorkerLifecycle()
    setupMetadataReporter()
  }
  recomputeAppState()

  await sleep(WINDOW_DELAY_MS)
  await createWindow()
}

/**
 * Opens the window for a preview of the onboarding, without an account. The page can open links, but all its other
 * requests fail.
 */
async function openOnboardingPreview(): Promise<void> {
  registerExternalLinkHandler()
  await createWindow()
}

/**
 * Makes the system open "orvale://" links with this program. These links are only needed when the user signs in with
 * their own browser, so an error is logged and not thrown.
 */
async function registerDeepLinkProtocol(): Promise<void> {
  try {
    const command = [process.execPath, ...process.argv.slice(1, 2)]
    await registerLinkHandler({ scheme: 'orvale', name: 'Orvale', command })
  } catch (error) {
    log.warn('Could not register for links', { error })
  }
}

function registerExitHandlers() {
  desktop().on('window-all-closed', () => {
    const keepsRunning = process.platform === 'darwin' || isUpdateInstallInProgress()
    if (keepsRunning) void runCleanupSteps(log, 'Error after the last window closed', [lockDatabase, recomputeAppState])
    else void quitOrReopenWindow()
  })
  desktop().on('browser-exit', (exit) => void reopenAfterBrowserExit(exit))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quitOnSignal)
}

/**
 * Called when the last window has closed. Quits, or opens the window again if the user doesn't want to interrupt
 * running work or could not be asked. The journal stays open for that work until the program really quits.
 */
async function quitOrReopenWindow(): Promise<void> {
  requestQuit()
  await waitForActiveRequest()
  if (!isQuitAuthorized()) await createWindow().catch(showStartErrorAndExit)
}

let lastBrowserExitMs = 0

/**
 * Opens the window again after the browser has ended. If the browser was just asking the user whether to quit, that
 * dialog is gone and counts as cancelled, so the program continues.
 */
async function reopenAfterBrowserExit(exit: object): Promise<void> {
  await waitForActiveRequest()
  if (isQuitAuthorized()) return
  log.error('The browser ended', exit)
  const isRepeatedExit = Date.now() - lastBrowserExitMs < MIN_TIME_BETWEEN_BROWSER_EXITS_MS
  lastBrowserExitMs = Date.now()
  if (isRepeatedExit) return showStartErrorAndExit(new Error('The browser keeps ending.'))
  await createWindow().catch(showStartErrorAndExit)
}

/**
 * Shows an error and ends the process. Without a window, the user would not notice that the process is still running,
 * and its instance lock would prevent the next start.
 */
async function showStartErrorAndExit(error: unknown): Promise<never> {
  log.error('Start failed', { error })
  try {
    await desktop().dialogs.messageBox(null, {
      message: "Orvale can't start",
      detail: errorMessage(error),
      buttons: ['Close'],
      defaultButton: 0,
      cancelButton: 0,
    })
  } catch (dialogError) {
    log.error('The failure could not be shown', { error: dialogError })
  }
  process.exit(1)
}
