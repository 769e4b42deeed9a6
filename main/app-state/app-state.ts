/**
 * The app state: what the window shows, and what the user and the background services may do now. `recomputeAppState`
 * derives the app state from the session, the service status, the user and onboarding caches, the key and the database.
 * Call this function whenever one of them has changed.
 */

import { createEvent } from '#services/in-process-event.ts'
import { createLogger } from '#services/logging/logger.ts'
import type {
  AppCapabilities,
  AppStateKind,
  AppStateSnapshot,
  JournalUpdate,
  ServiceStatus,
} from '#shared/app-state.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { isUnlocked } from '../crypto/unlocked-key.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { type AppStateInputs, deriveAppState, mustDeferJournalUpdate } from './derive-app-state.ts'
import { deferJournalUpdate, getJournalUpdateState, resumeJournalUpdate } from './journal-update.ts'

type CachedUser = AppStateSnapshot['user']

const log = createLogger('AppState')
const stateChanged = createEvent<AppStateSnapshot>('state-changed')

// When the program starts, the `set…` functions below replace these four functions.
let getCachedUser: () => CachedUser = () => null
let getOnboardingUserId: () => string | null = () => null
let isDatabaseOpen = () => false
let hasFinishedFirstSync = () => true

let serviceStatus: ServiceStatus = { hasInternet: false, isSupabaseAvailable: false }
let serviceStatusInitialized = false
/**
 * Whether the user is signed in, as last reported by the window. This begins as true, because each start would
 * otherwise briefly show "sign in again".
 */
let hasValidSession = true
let currentState: AppStateKind = 'BLOCKED_REQUIRES_INTERNET'
let lastBroadcastState = buildStateData(currentState)

getSessionTokenService().setDeviceOwnerGetter(getDeviceOwnerId)

export const getAppState = () => buildStateData(currentState)

/**
 * Adds a listener that is called with each new state, before the windows get it. Returns a function that removes it.
 */
export const onAppStateChanged = stateChanged.on

export function recomputeAppState(): void {
  const inputs = readAppStateInputs()
  if (mustDeferJournalUpdate(inputs)) {
    deferJournalUpdate()
    inputs.journalUpdate = 'deferred'
  }
  const previousState = currentState
  currentState = deriveAppState(inputs)

  const snapshot = buildStateData(currentState)
  if (isSameStateData(snapshot, lastBroadcastState)) return
  lastBroadcastState = snapshot
  if (currentState !== previousState) log.info(`from ${previousState} to ${currentState}`)
  publishNewestSnapshot()
}

let isPublishing = false

/**
 * Sends the newest state to the listeners and the windows. If a listener changes the state again, the changed state is
 * sent after everybody has got the current one. So the newest state always arrives last.
 */
function publishNewestSnapshot(): void {
  if (isPublishing) return
  isPublishing = true
  let hasChangedAgain: boolean
  do {
    const snapshot = lastBroadcastState
    stateChanged.emit(snapshot)
    notifyWindows('app-state:changed', snapshot)
    hasChangedAgain = lastBroadcastState !== snapshot
  } while (hasChangedAgain)
  isPublishing = false
}

function readAppStateInputs(): AppStateInputs {
  const onboardingUser = getOnboardingUserId()
  return {
    // Ignore an onboarding that another user has left unfinished. It would hide this user's journal.
    onboardingInProgress: onboardingUser !== null && onboardingUser === getDeviceOwnerId(),
    hasKnownUser: loadUserCache() !== null,
    journalOpen: isUnlocked() && isDatabaseOpen(),
    hasValidSession,
    journalUpdate: readJournalUpdate().status,
    service: serviceStatus,
    serviceChecked: serviceStatusInitialized,
  }
}

/** Returns the id of the user whose journal is on this device or is being set up, or null if there is none. */
function getDeviceOwnerId(): string | null {
  return getCachedUser()?.id ?? getOnboardingUserId()
}

function readJournalUpdate(): JournalUpdate {
  const cache = loadUserCache()
  return getJournalUpdateState(cache?.user_id ?? null, cache?.sync_crypto_version === 2)
}

function buildStateData(appState: AppStateKind): AppStateSnapshot {
  const user = getCachedUser()
  const journalUpdate = user ? readJournalUpdate() : getJournalUpdateState(null, false)
  return {
    journalUpdate,
    appState,
    serviceStatus,
    capabilities: getCapabilities(appState, journalUpdate.status),
    availabilityReason: findAvailabilityReason(),
    user,
  }
}

function getCapabilities(appState: AppStateKind, journalUpdate: JournalUpdate['status']): AppCapabilities {
  const isReachable = serviceStatus.hasInternet && serviceStatus.isSupabaseAvailable
  const isUpdateDeferred = journalUpdate === 'deferred'
  return {
    canUseAuth: isReachable,
    canUseOnboarding: isReachable,
    canUseSync: isReachable && !isUpdateDeferred,
    canUseAI: isReachable && !isUpdateDeferred && appState !== 'APP_UPDATING',
  }
}

function findAvailabilityReason() {
  if (!serviceStatus.hasInternet) return 'offline'
  return serviceStatus.isSupabaseAvailable ? 'ok' : 'supabase_unavailable'
}

/** JSON is enough for this comparison, because `buildStateData` always adds the properties in the same order. */
function isSameStateData(a: AppStateSnapshot, b: AppStateSnapshot): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

/**
 * Stores whether the user is signed in to the backend. The window has to report this: when a token refresh fails, the
 * main process can't tell whether the session has ended or the device is offline. If the session belongs to another
 * user than this device's owner, this function stores that nobody is signed in, and returns false.
 */
export function setHasValidSession(hasSession: boolean, accessToken?: string | null): boolean {
  const session = getSessionTokenService()
  if (!hasSession) session.clear('signed_out')
  const isValid = hasSession && (!accessToken || session.setSession(accessToken))
  if (isValid !== hasValidSession) {
    hasValidSession = isValid
    if (isValid) resumeFirstJournalUpdate()
    recomputeAppState()
  }
  const isAccepted = isValid === hasSession
  return isAccepted
}

/**
 * Returns whether the window has reported that the user is signed out. A missing token alone doesn't mean this, because
 * a device gets no token while it is offline.
 */
export const hasSessionEnded = () => !hasValidSession

/** Stores a new token. An ended session stays ended until the window calls `setHasValidSession`. */
export function updateAccessToken(accessToken: string): void {
  if (accessToken) getSessionTokenService().setSession(accessToken)
}

export const getStoredAccessToken = () => getSessionTokenService().getStoredAccessToken()

export function setServiceStatus(status: ServiceStatus): void {
  const { hasInternet, isSupabaseAvailable } = serviceStatus
  const isUnchanged = status.hasInternet === hasInternet && status.isSupabaseAvailable === isSupabaseAvailable
  if (serviceStatusInitialized && isUnchanged) return
  serviceStatusInitialized = true
  serviceStatus = status
  if (status.isSupabaseAvailable) resumeFirstJournalUpdate()
  recomputeAppState()
}

/**
 * Continues an interrupted journal update, a long sync that also re-encrypts older data. On a new device, it continues
 * at once, because the journal is still empty. On other devices, it waits for the next unlock, because the screen with
 * its progress would interrupt the user.
 */
function resumeFirstJournalUpdate(): void {
  if (!readAppStateInputs().journalOpen) return
  if (!hasFinishedFirstSync()) resumeJournalUpdate()
}

export function setOnboardingUserGetter(getter: () => string | null): void {
  getOnboardingUserId = getter
}

export function setUserCacheGetter(getter: () => CachedUser): void {
  getCachedUser = getter
}

export function setDatabaseChecker(checker: () => boolean): void {
  isDatabaseOpen = checker
}

/** `checker` returns whether the open journal has ever been synced completely on this device. */
export function setFirstSyncChecker(checker: () => boolean): void {
  hasFinishedFirstSync = checker
}
