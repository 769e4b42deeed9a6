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
import { isUnlocked } from '../crypto/held-key.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { type AppStateFacts, deriveAppState, mustDeferJournalUpdate } from './derive-app-state.ts'
import { getJournalUpdateState, setJournalUpdateState } from './journal-update.ts'

type CachedUser = AppStateSnapshot['user']

const log = createLogger('AppState')
const stateChanged = createEvent<AppStateSnapshot>('state-changed')

// Start-up installs these; until then nobody is known and nothing is open.
let userCacheGetter: () => CachedUser = () => null
let onboardingCacheChecker = () => false
let databaseChecker = () => false
let accessTokenForwarder: ((accessToken: string) => void) | null = null

let serviceStatus: ServiceStatus = { hasInternet: false, isSupabaseAvailable: false }
let serviceStatusInitialized = false
/** Until the window reports otherwise, so that no start shows "sign in again" for a moment. */
let hasValidSession = true
let currentState: AppStateKind = 'BLOCKED_REQUIRES_INTERNET'
let lastBroadcastState = buildStateData(currentState)

getSessionTokenService().onTokenChanged(({ accessToken }) => accessTokenForwarder?.(accessToken))
getSessionTokenService().onSessionInvalid(({ reason }) => {
  if (reason === 'refresh_failed' || reason === 'refresh_timeout') setSessionValidity(false)
})

export const getAppState = () => buildStateData(currentState)

/** Listeners run inside the recomputation, before the windows hear of it. */
export const onAppStateChanged = stateChanged.on

export function recomputeAppState(): void {
  const facts = gatherFacts()
  if (mustDeferJournalUpdate(facts)) {
    setJournalUpdateState('deferred')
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
  return {
    onboardingInProgress: onboardingCacheChecker(),
    hasKnownUser: loadUserCache() !== null,
    journalOpen: isUnlocked() && databaseChecker(),
    hasValidSession,
    journalUpdate: readJournalUpdate().status,
    service: serviceStatus,
    serviceChecked: serviceStatusInitialized,
  }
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

/** What the window reports of its backend session. */
export function setHasValidSession(hasSession: boolean, accessToken?: string | null): void {
  if (!hasSession) getSessionTokenService().clear('signed_out')
  else if (accessToken) getSessionTokenService().setSession(accessToken)
  setSessionValidity(hasSession)
}

function setSessionValidity(valid: boolean): void {
  if (valid === hasValidSession) return
  hasValidSession = valid
  recomputeAppState()
}

/** A new token alone does not make an ended session valid again: only the window's word does. */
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
  recomputeAppState()
}

export function setAccessTokenForwarder(forwarder: ((accessToken: string) => void) | null): void {
  accessTokenForwarder = forwarder
}

export function setOnboardingCacheChecker(checker: () => boolean): void {
  onboardingCacheChecker = checker
}

export function setUserCacheGetter(getter: () => CachedUser): void {
  userCacheGetter = getter
}

export function setDatabaseChecker(checker: () => boolean): void {
  databaseChecker = checker
}
