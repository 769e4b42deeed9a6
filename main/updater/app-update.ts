/**
 * Looks for a newer release once at each start of a packaged program. A release with a new major or minor version is
 * mandatory: it must be installed before the program can be used. Any other release is installed when the user wants
 * it, or silently at the next start.
 */

import { isDev } from '#config/environment.ts'
import { createEvent } from '#services/in-process-event.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { AppUpdateState } from '#shared/app-update.ts'
import { createUpdateService, type DownloadedRelease, type Release, type UpdateService } from '#shell/updater.ts'
import { desktop } from '../desktop.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { savePendingEdits } from '../shutdown/pending-edits.ts'
import { deleteStagedUpdateRecord, isStagedUpdate, saveStagedUpdateRecord } from './staged-update.ts'
import { isMandatoryVersionUpdate } from './version.ts'

const log = createLogger('AutoUpdater')

const STARTUP_UPDATE_CHECK_TIMEOUT_MS = 15_000
const STAGED_UPDATE_PREPARATION_TIMEOUT_MS = 3000
const DOWNLOAD_ERROR_MESSAGE = 'The update could not be downloaded. Check your connection and try again.'
const INSTALL_ERROR_MESSAGE = 'The update could not be installed. Please try again.'

interface Updater {
  service: UpdateService
  runningVersion: string
}

let setup: Promise<void> | null = null
let updater: Updater | null = null
let state: AppUpdateState = { status: 'idle', version: null, mandatory: false }
let updateInstallInProgress = false
let updatePromptInProgress = false

const readyChanged = createEvent<boolean>('app-update-ready-changed')
export const onAppUpdateReadyChanged = readyChanged.on

export const getAppUpdateState = () => state
export const isOptionalUpdateReady = () => state.status === 'ready' && !state.mandatory
export const hasMandatoryAppUpdate = () => state.status !== 'idle' && state.mandatory
export const isUpdateInstallInProgress = () => updateInstallInProgress

interface UpdaterSettings {
  hasInternet: boolean
  runningVersion: string
  platform?: string
  isPackaged?: boolean
  createService?: typeof createUpdateService
}

/**
 * Looks for a newer release. Later calls return the promise of the first call. The start of the program waits for this
 * promise, which takes at most 18 seconds.
 */
export function setupDesktopAutoUpdater(settings: UpdaterSettings): Promise<void> {
  setup ??= initUpdater(settings).catch((error) => log.error('Failed to initialize auto-updater', { error }))
  return setup
}

async function initUpdater({
  hasInternet,
  runningVersion,
  platform = process.platform,
  isPackaged = !isDev,
  createService = createUpdateService,
}: UpdaterSettings): Promise<void> {
  if (!hasInternet || !isPackaged || (platform !== 'darwin' && platform !== 'win32')) return
  const service = createService({ info: log.info, warn: log.warn, error: log.error })
  service.onError((error) => {
    log.error('Auto-updater error', { error, platform })
    if (state.status === 'installing') handleInstallationFailure()
  })
  updater = { service, runningVersion }
  await checkForStartupUpdate(updater)
}

async function checkForStartupUpdate({ service, runningVersion }: Updater): Promise<void> {
  const check = findNewRelease(service)
  const isFinished = await finishesWithin(check, STARTUP_UPDATE_CHECK_TIMEOUT_MS)
  if (!isFinished) {
    // A release that is found after the start is never mandatory, because its installation would close a journal that
    // is already open.
    void check.then((release) => release && downloadUpdate(release, { mandatory: false }))
    return
  }

  const release = await check
  if (!release) return
  const mandatory = isMandatoryVersionUpdate(runningVersion, release.version)
  const isStaged = !mandatory && isStagedUpdate(release)
  const download = downloadUpdate(release, { mandatory })
  if (isStaged && download !== null) await prepareStagedUpdate(download)
}

async function findNewRelease(service: UpdateService): Promise<Release | null> {
  try {
    return await service.check()
  } catch (error) {
    log.warn('Desktop update check failed', { error })
    return null
  }
}

function downloadUpdate({ version }: Release, { mandatory }: { mandatory: boolean }): Promise<void> | null {
  log.info('Update available', { version, mandatory, platform: process.platform })
  publishUpdateState({ status: 'available', version, mandatory })
  return downloadAvailableUpdate()
}

async function prepareStagedUpdate(download: Promise<void>): Promise<void> {
  const isDownloaded = await finishesWithin(download, STAGED_UPDATE_PREPARATION_TIMEOUT_MS)
  if (!isDownloaded || state.status !== 'ready') return
  try {
    deleteStagedUpdateRecord()
  } catch (error) {
    // Don't install the update now. If its record can't be deleted, the program would install it again at every start.
    log.warn('Could not consume the staged desktop update', { error })
    return
  }
  installReadyUpdate({ atLaunch: true })
}

/** Starts the download of the available update. Returns null if there is none. The returned promise never rejects. */
function downloadAvailableUpdate(): Promise<void> | null {
  const { status, version, mandatory } = state
  if (!updater || status !== 'available' || version === null) return null
  publishUpdateState({ status: 'downloading', version, mandatory })
  log.info('Downloading desktop app update')
  return updater.service
    .download()
    .then((release) => markUpdateReady(release, version, mandatory))
    .catch((error) => {
      log.error('Failed to download desktop app update', { error })
      if (state.status === 'downloading') {
        publishUpdateState({ status: 'available', version, mandatory, error: DOWNLOAD_ERROR_MESSAGE })
      }
    })
}

function markUpdateReady(release: DownloadedRelease, expectedVersion: string, mandatory: boolean) {
  if (release.version !== expectedVersion) throw new Error('Updater finished without the expected downloaded release')
  if (!mandatory) {
    try {
      saveStagedUpdateRecord(release)
    } catch (error) {
      log.warn('Could not stage the desktop update for the next launch', { error })
    }
  }
  log.info('Update downloaded and ready to install', { version: release.version, mandatory })
  publishUpdateState({ status: 'ready', version: release.version, mandatory })
  if (mandatory) installReadyUpdate()
}

function installReadyUpdate({ atLaunch = false } = {}): boolean {
  const { status, version, mandatory } = state
  if (!updater || status !== 'ready' || updateInstallInProgress) return false
  const { service } = updater
  updateInstallInProgress = true
  publishUpdateState({ status: 'installing', version, mandatory, ...(atLaunch && { atLaunch }) })
  log.info('Installing downloaded update')
  // Install in the next turn of the event loop, so that the pages are notified before the program ends.
  setImmediate(() => {
    if (!updateInstallInProgress || state.status !== 'installing') return
    try {
      service.quitAndInstall({ silent: atLaunch, relaunch: true })
    } catch (error) {
      log.error('Failed to install desktop app update', { error })
      handleInstallationFailure()
    }
  })
  return true
}

function handleInstallationFailure() {
  updateInstallInProgress = false
  const { status, version, mandatory } = state
  if (status === 'installing') publishUpdateState({ status: 'ready', version, mandatory, error: INSTALL_ERROR_MESSAGE })
}

/**
 * Asks the user whether to install the downloaded update. Returns false if there is none, or if the dialog is already
 * open.
 */
export function requestUpdateInstallation(): boolean {
  if (!isOptionalUpdateReady() || updatePromptInProgress) return false
  updatePromptInProgress = true
  showUpdateInstallPrompt()
    .catch((error) => log.error('Failed to show update installation prompt', { error }))
    .finally(() => {
      updatePromptInProgress = false
    })
  return true
}

async function showUpdateInstallPrompt(): Promise<void> {
  const [window = null] = desktop().windows
  const chosen = await desktop().dialogs.messageBox(window, {
    message: 'Update Orvale now?',
    detail: 'Orvale will restart after installing the update.',
    buttons: ['Cancel', 'Restart to update'],
    defaultButton: 1,
    cancelButton: 0,
  })
  if (chosen !== 1) return
  // Save first, because the installation closes the windows without giving their pages a chance to save.
  if (await savePendingEdits(window)) installReadyUpdate()
  else log.warn('Update not installed because local edits could not be saved')
}

/** Tries a failed mandatory update again. Returns whether its download or its installation has begun. */
export function retryMandatoryUpdate(): boolean {
  if (!state.mandatory) return false
  return state.status === 'available' ? downloadAvailableUpdate() !== null : installReadyUpdate()
}

function publishUpdateState(next: AppUpdateState) {
  state = next
  readyChanged.emit(isOptionalUpdateReady())
  notifyWindows('app-update:state-changed', state)
  notifyWindows('app-update:ready-changed', isOptionalUpdateReady())
}

/**
 * Waits until `work` has ended, but not longer than `milliseconds`. Returns false if `work` is still running. It then
 * continues in the background.
 */
function finishesWithin(work: Promise<unknown>, milliseconds: number): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), milliseconds)
    const finish = () => {
      clearTimeout(timer)
      resolve(true)
    }
    work.then(finish, finish)
  })
}
