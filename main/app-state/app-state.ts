/**
 * What the user and the background services may do at this moment. Every recomputation derives it afresh from the
 * session, the services, the two cache files, the key and the database; whoever changes one of these asks for one.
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
import { type AppStateFacts, deriveAppState, mustDeferJournalUpdate } from './derive-app-state.ts'
import { deferJournalUpdate, getJournalUpdateState, resumeJournalUpdate } from './journal-update.ts'

type CachedUser = AppStateSnapshot['user']

const log = createLogger('AppState')
const stateChanged = createEvent<AppStateSnapshot>('state-changed')

// Start-up installs these; until then nobody is known and nothing is open.
let userCacheGetter: () => CachedUser = () => null
let onboardingUserGetter: () => string | null = () => null
let databaseChecker = () => false
let firstSyncChecker = () => true

let serviceStatus: ServiceStatus = { hasInternet: false, isSupabaseAvailable: false }
let serviceStatusInitialized = false
/** Until the window reports otherwise, so that no start shows "sign in again" for a moment. */
let hasValidSession = true
let currentState: AppStateKind = 'BLOCKED_REQUIRES_INTERNET'
let lastBroadcastState = buildStateData(currentState)

getSessionTokenService().setOwnerGetter(getOwnerId)

export const getAppState = () => buildStateData(currentState)

/** Listeners run inside the recomputation, before the windows hear of it. */
export const onAppStateChanged = stateChanged.on

export function recomputeAppState(): void {
  const facts = gatherFacts()
  if (mustDeferJournalUpdate(facts)) {
    deferJournalUpdate()
    facts.journalUpdate = 'deferred'
  }
  const previousState = currentState
  currentState = deriveAppState(facts)

  const snapshot = buildStateData(currentState)
  if (isSameStateData(snapshot, lastBroadcastState)) return
  lastBroadcastState = snapshot
  if (currentState !== previousState) log.info(`from ${previousState} to ${currentState}`)
  publish()
}

let publishing = false

/** A listener may change the state again. Everyone hears of that afterwards, so that the newest state is the last one told. */
function publish(): void {
  if (publishing) return
  publishing = true
  for (let told: AppStateSnapshot | null = null; told !== lastBroadcastState; ) {
    told = lastBroadcastState
    stateChanged.emit(told)
    notifyWindows('app-state:changed', told)
  }
  publishing = false
}

function gatherFacts(): AppStateFacts {
  const onboardingUser = onboardingUserGetter()
  return {
    // First steps that somebody else began here and left must not stand before this journal.
    onboardingInProgress: onboardingUser !== null && onboardingUser === getOwnerId(),
    hasKnownUser: loadUserCache() !== null,
    journalOpen: isUnlocked() && databaseChecker(),
    hasValidSession,
    journalUpdate: readJournalUpdate().status,
    service: serviceStatus,
    serviceChecked: serviceStatusInitialized,
  }
}

/** Whose journal this device holds, or is about to. */
function getOwnerId(): string | null {
  return userCacheGetter()?.id ?? onboardingUserGetter()
}

function readJournalUpdate(): JournalUpdate {
  const cache = loadUserCache()
  return getJournalUpdateState(cache?.user_id ?? null, cache?.sync_crypto_version === 2)
}

function buildStateData(appState: AppStateKind): AppStateSnapshot {
  const user = userCacheGetter()
  const journalUpdate = user ? readJournalUpdate() : getJournalUpdateState(null, false)
  return {
    journalUpdate,
    appState,
    serviceStatus,
    capabilities: capabilitiesOf(appState, journalUpdate.status),
    availabilityReason: availabilityReason(),
    user,
  }
}

function capabilitiesOf(appState: AppStateKind, journalUpdate: JournalUpdate['status']): AppCapabilities {
  const reachable = serviceStatus.hasInternet && serviceStatus.isSupabaseAvailable
  const deferred = journalUpdate === 'deferred'
  return {
    canUseAuth: reachable,
    canUseOnboarding: reachable,
    canUseSync: reachable && !deferred,
    canUseAI: reachable && !deferred && appState !== 'APP_UPDATING',
  }
}

function availabilityReason() {
  if (!serviceStatus.hasInternet) return 'offline'
  return serviceStatus.isSupabaseAvailable ? 'ok' : 'supabase_unavailable'
}

/** Snapshots are plain data, always built in the same order. */
function isSameStateData(a: AppStateSnapshot, b: AppStateSnapshot): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

/**
 * What the window reports of its backend session. Nobody else's word counts: a token that could not be renewed may only
 * have wanted a connection. Answers false when the session is not that of this device's owner, and so counts as none.
 */
export function setHasValidSession(hasSession: boolean, accessToken?: string | null): boolean {
  const session = getSessionTokenService()
  if (!hasSession) session.clear('signed_out')
  const isValid = hasSession && (!accessToken || session.setSession(accessToken))
  if (isValid !== hasValidSession) {
    hasValidSession = isValid
    if (isValid) resumeFirstUpdate()
    recomputeAppState()
  }
  return isValid === hasSession
}

/** True only once the window has said so, not while a token is missing for want of a connection. */
export const hasSessionEnded = () => !hasValidSession

/** A new token alone does not make an ended session valid again. */
export function updateAccessToken(accessToken: string): void {
  if (accessToken) getSessionTokenService().setSession(accessToken)
}

export const getStoredAccessToken = () => getSessionTokenService().getStoredAccessToken()

export function setServiceStatus(status: ServiceStatus): void {
  const { hasInternet, isSupabaseAvailable } = serviceStatus
  const unchanged = status.hasInternet === hasInternet && status.isSupabaseAvailable === isSupabaseAvailable
  if (serviceStatusInitialized && unchanged) return
  serviceStatusInitialized = true
  serviceStatus = status
  if (status.isSupabaseAvailable) resumeFirstUpdate()
  recomputeAppState()
}

/**
 * On a new device the journal is empty until its first update is through, and nobody would guess that the next unlock
 * brings it. Elsewhere an update that was interrupted does wait for that: its screen must not push aside who writes.
 */
function resumeFirstUpdate(): void {
  if (gatherFacts().journalOpen && !firstSyncChecker()) resumeJournalUpdate()
}

export function setOnboardingUserGetter(getter: () => string | null): void {
  onboardingUserGetter = getter
}

export function setUserCacheGetter(getter: () => CachedUser): void {
  userCacheGetter = getter
}

export function setDatabaseChecker(checker: () => boolean): void {
  databaseChecker = checker
}

/** Whether the open journal has ever been synchronised whole. */
export function setFirstSyncChecker(checker: () => boolean): void {
  firstSyncChecker = checker
}
