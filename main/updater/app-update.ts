/**
 * One look for a newer release at each start of a packaged program. A release with a new major or minor version must be
 * installed before anything else; any other waits until the user wants it, or is installed quietly at the next start.
 */

import { isDev } from '#config/environment.ts'
import { createEvent } from '#services/in-process-event.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { AppUpdateState } from '#shared/app-update.ts'
import { createUpdateService, type DownloadedRelease, type UpdateService } from '#shell/updater.ts'
import { desktop } from '../desktop.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { savePendingEdits } from '../shutdown/pending-edits.ts'
import { forgetStagedUpdate, isStagedUpdate, stageUpdate } from './staged-update.ts'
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
let installing = false
let asking = false

const readyChanged = createEvent<boolean>('app-update-ready-changed')
export const onAppUpdateReadyChanged = readyChanged.on

export const getAppUpdateState = () => state
export const isOptionalUpdateReady = () => state.status === 'ready' && !state.mandatory
export const hasMandatoryAppUpdate = () => state.status !== 'idle' && state.mandatory
export const isUpdateInstallInProgress = () => installing

interface UpdaterSettings {
  hasInternet: boolean
  runningVersion: string
  platform?: string
  isPackaged?: boolean
  createService?: typeof createUpdateService
}

/** The first call looks for a release; later ones share its end. Holds up the start for at most 18 seconds. */
export function setupDesktopAutoUpdater(settings: UpdaterSettings): Promise<void> {
  setup ??= lookForUpdate(settings).catch((error) => log.error('Failed to initialize auto-updater', { error }))
  return setup
}

async function lookForUpdate({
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
    if (state.status === 'installing') recoverInstallation()
  })
  updater = { service, runningVersion }
  await checkForStartupUpdate(updater)
}

async function checkForStartupUpdate({ service, runningVersion }: Updater): Promise<void> {
  let isStartingUp = true
  let stagedInstallation: Promise<void> | null = null

  const check = async () => {
    const release = await service.check()
    if (!release) return
    // An update that is found late must not close a journal that is already open.
    const mandatory = isStartingUp && isMandatoryVersionUpdate(runningVersion, release.version)
    const staged = isStartingUp && !mandatory && isStagedUpdate(release)
    log.info('Update available', { version: release.version, mandatory, platform: process.platform })
    publish({ status: 'available', version: release.version, mandatory })
    const download = downloadAvailableUpdate()
    if (isStartingUp && staged && download !== null) stagedInstallation = installStagedUpdate(download)
  }

  await withinTime(
    check().catch((error) => log.warn('Desktop update check failed', { error })),
    STARTUP_UPDATE_CHECK_TIMEOUT_MS,
  )
  isStartingUp = false
  await stagedInstallation
}

async function installStagedUpdate(download: Promise<void>): Promise<void> {
  const finished = await withinTime(download, STAGED_UPDATE_PREPARATION_TIMEOUT_MS)
  if (!finished || state.status !== 'ready') return
  try {
    forgetStagedUpdate()
  } catch (error) {
    // Rather not installed than installed again at every start.
    log.warn('Could not consume the staged desktop update', { error })
    return
  }
  installReadyUpdate({ atLaunch: true })
}

/** The returned download never rejects. */
function downloadAvailableUpdate(): Promise<void> | null {
  const { status, version, mandatory } = state
  if (!updater || status !== 'available' || version === null) return null
  publish({ status: 'downloading', version, mandatory })
  log.info('Downloading desktop app update')
  return updater.service
    .download()
    .then((release) => markReady(release, version, mandatory))
    .catch((error) => {
      log.error('Failed to download desktop app update', { error })
      if (state.status === 'downloading') {
        publish({ status: 'available', version, mandatory, error: DOWNLOAD_ERROR_MESSAGE })
      }
    })
}

function markReady(release: DownloadedRelease, expectedVersion: string, mandatory: boolean) {
  if (release.version !== expectedVersion) throw new Error('Updater finished without the expected downloaded release')
  if (!mandatory) {
    try {
      stageUpdate(release)
    } catch (error) {
      log.warn('Could not stage the desktop update for the next launch', { error })
    }
  }
  log.info('Update downloaded and ready to install', { version: release.version, mandatory })
  publish({ status: 'ready', version: release.version, mandatory })
  if (mandatory) installReadyUpdate()
}

function installReadyUpdate({ atLaunch = false } = {}): boolean {
  const { status, version, mandatory } = state
  if (!updater || status !== 'ready' || installing) return false
  const { service } = updater
  installing = true
  publish({ status: 'installing', version, mandatory, ...(atLaunch && { atLaunch }) })
  log.info('Installing downloaded update')
  // In a turn of its own, so that the windows have heard of it before the program ends.
  setImmediate(() => {
    if (!installing || state.status !== 'installing') return
    try {
      service.quitAndInstall({ silent: atLaunch, relaunch: true })
    } catch (error) {
      log.error('Failed to install desktop app update', { error })
      recoverInstallation()
    }
  })
  return true
}

function recoverInstallation() {
  installing = false
  const { status, version, mandatory } = state
  if (status === 'installing') publish({ status: 'ready', version, mandatory, error: INSTALL_ERROR_MESSAGE })
}

/** Asks whether to install the waiting update. False when none waits or the question is already open. */
export function requestUpdateInstallation(): boolean {
  if (!isOptionalUpdateReady() || asking) return false
  asking = true
  askForInstallation()
    .catch((error) => log.error('Failed to show update installation prompt', { error }))
    .finally(() => {
      asking = false
    })
  return true
}

async function askForInstallation(): Promise<void> {
  const [window = null] = desktop().windows
  const chosen = await desktop().dialogs.messageBox(window, {
    message: 'Update Orvale now?',
    detail: 'Orvale will restart after installing the update.',
    buttons: ['Cancel', 'Restart to update'],
    defaultButton: 1,
    cancelButton: 0,
  })
  if (chosen !== 1) return
  // The installation closes the windows without asking them again.
  if (await savePendingEdits(window)) installReadyUpdate()
  else log.warn('Update not installed because local edits could not be saved')
}

/** True when a download or an installation was started. */
export function retryMandatoryUpdate(): boolean {
  if (!state.mandatory) return false
  return state.status === 'available' ? downloadAvailableUpdate() !== null : installReadyUpdate()
}

function publish(next: AppUpdateState) {
  state = next
  readyChanged.emit(isOptionalUpdateReady())
  notifyWindows('app-update:state-changed', state)
  notifyWindows('app-update:ready-changed', isOptionalUpdateReady())
}

/** Whether the work ended in time; it goes on all the same. */
function withinTime(work: Promise<unknown>, milliseconds: number): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), milliseconds)
    void work.finally(() => {
      clearTimeout(timer)
      resolve(true)
    })
  })
}
