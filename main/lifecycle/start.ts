/** The start of the program, from the first line to the open window. The journal itself is opened later, by unlocking. */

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
import { isQuitAuthorized, quit, quitOnSignal, shutdownSettled } from '../shutdown/coordinator.ts'
import { runEach } from '../shutdown/run-each.ts'
import { hasSyncedOnce } from '../sync/cursors.ts'
import { initSyncManager } from '../sync/sync-manager.ts'
import { initSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { hasMandatoryAppUpdate, isUpdateInstallInProgress, setupDesktopAutoUpdater } from '../updater/app-update.ts'
import { createWindow } from '../window/main-window.ts'
import { dispatchDeepLink, extractDeepLinkArg } from './deep-links.ts'
import { setupMetadataReporter } from './metadata-report.ts'
import { followTimeZone } from './time-zone.ts'
import { setupWorkerLifecycle } from './workers.ts'

const log = createLogger('AppLifecycle')

/** Gives a link that launched the program, and the first app state, time to arrive before the page asks for them. */
const WINDOW_DELAY_MS = 500

/** Two ends of the browser within this time mean that it can't run here. */
const BROWSER_RESTART_PAUSE_MS = 10_000

const args = process.argv.slice(2)

export async function startApplication(): Promise<void> {
  try {
    if (!(await lockInstance(getWindowDataPath(), args, openLinkAmong))) {
      process.exit(0)
    }
    answerSystem()
    // The browser needs a moment to come up, and nothing before the window waits for it.
    const browser = desktop().start().finally(logSurroundings)
    await Promise.all([browser, process.env.ORVALE_DESIGN_PREVIEW === 'onboarding' && isDev ? preview() : start()])
    openLinkAmong(args)
  } catch (error) {
    await endFailedStart(error)
  }
}

/** The first thing to know of a log that somebody sends. */
function logSurroundings() {
  const system = `${platform()} ${release()} ${arch()}`
  log.info('Orvale runs', { version: APP_VERSION, system, node: process.version, browser: desktop().browserVersion })
}

function openLinkAmong(someArgs: string[]) {
  const link = extractDeepLinkArg(someArgs)
  if (link) dispatchDeepLink(link)
}

async function start(): Promise<void> {
  followTimeZone()
  if (!isDev) await becomeLinkHandler()

  initUserCache()
  initOnboardingCache()
  setDatabaseChecker(isDatabaseInitialized)
  setFirstSyncChecker(hasSyncedOnce)
  setupIpcHandlers()
  startDatabaseMaintenance()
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

/** The first steps of a new user, drawn without an account. Nothing but links answers. */
async function preview(): Promise<void> {
  registerExternalLinkHandler()
  await createWindow()
}

/** Without it, only a sign-in in the browser can't come back. */
async function becomeLinkHandler(): Promise<void> {
  try {
    const command = [process.execPath, ...process.argv.slice(1, 2)]
    await registerLinkHandler({ scheme: 'orvale', name: 'Orvale', command })
  } catch (error) {
    log.warn('Could not register for links', { error })
  }
}

function answerSystem() {
  desktop().on('window-all-closed', () => {
    if (process.platform !== 'darwin' && !isUpdateInstallInProgress()) return void quitOrReopen()
    void runEach(log, 'Error after the last window closed', [lockDatabase, recomputeAppState])
  })

  desktop().on('browser-exit', (how) => void reopenWindow(how))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quitOnSignal)
}

/**
 * Whoever would rather not interrupt what still runs, or could not be asked, needs a window again. The journal stays open
 * for that work until it is certain that the program quits, which closes it.
 */
async function quitOrReopen(): Promise<void> {
  quit()
  await shutdownSettled()
  if (!isQuitAuthorized()) await createWindow().catch(endFailedStart)
}

let lastReopening = 0

/** A request to quit may have lost its question with the window, and then the program goes on too. */
async function reopenWindow(how: object): Promise<void> {
  await shutdownSettled()
  if (isQuitAuthorized()) return
  log.error('The browser ended', how)
  const keepsEnding = Date.now() - lastReopening < BROWSER_RESTART_PAUSE_MS
  lastReopening = Date.now()
  try {
    if (keepsEnding) throw new Error('The browser keeps ending.')
    await createWindow()
  } catch (error) {
    await endFailedStart(error)
  }
}

/** Without a window nobody would see the process that stayed behind, holding the lock of the next start. */
async function endFailedStart(error: unknown): Promise<never> {
  log.error('Start failed', { error })
  try {
    await desktop().dialogs.messageBox(null, {
      message: "Orvale can't start",
      detail: errorMessage(error),
      buttons: ['Close'],
      defaultButton: 0,
      cancelButton: 0,
    })
  } catch (boxError) {
    log.error('The failure could not be shown', { error: boxError })
  }
  process.exit(1)
}
