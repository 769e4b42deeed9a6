/**
 * Keeps the journal in sync with its encrypted copy on the backend: decides when a sync cycle is due, runs one
 * short-lived worker process at a time, and tells the windows how the cycle ended.
 *
 *     local change, timer or request ──▶ wanted ──▶ running ──▶ idle, partial or error
 *
 * This state is kept in memory only. When the program starts again, the first cycle determines it anew.
 */

import type { SyncConfig } from '#config/environment.ts'
import { createEvent } from '#services/in-process-event.ts'
import { createLogger } from '#services/logging/logger.ts'
import {
  failedSyncResult,
  type SyncResult,
  type SyncWorkerMode,
  type TablePullResult,
} from '#services/sync/worker-messages.ts'
import type { AppStateSnapshot } from '#shared/app-state.ts'
import { errorText } from '#shared/error-text.ts'
import type { SyncStatusPayload } from '#shared/sync-status.ts'
import { getAppState, getStoredAccessToken, onAppStateChanged, recomputeAppState } from '../app-state/app-state.ts'
import { setJournalUpdateState } from '../app-state/journal-update.ts'
import { loadUserCache, updateUserCache } from '../caches/user-cache.ts'
import { getDEKHex, isUnlocked } from '../crypto/unlocked-key.ts'
import { isDatabaseInitialized, isDatabaseOpen } from '../db/connection.ts'
import { onLocalWrite } from '../db-ops/records.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { getAttachmentsDir } from '../paths.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { forgetUnconfirmedVersions } from './pushed-rows.ts'
import {
  canAnalyzeAfterSync,
  getFailedTables,
  hasPulledForAnalysis,
  isCompleteExceptPhotos,
  shouldSyncMorePhotos,
} from './results.ts'
import { type SyncRun, startSyncRun } from './sync-run.ts'
import { WritingGate } from './writing-gate.ts'

const log = createLogger('SyncManager')

interface Credentials {
  userId: string
  accessToken: string
}

const IN_PROGRESS = 'Sync already in progress'
const CANCELLED = 'Sync cancelled'

/** If the periodic timer hasn't run for this long, the computer was asleep. */
const SLEEP_MS = 3 * 60_000

const syncCompleted = createEvent<SyncResult>('sync-completed')

/**
 * Calls its listeners after each cycle that has exchanged everything, except perhaps photos. Analysis and chapters wait
 * for this, since they have to know what other devices have done.
 */
export const onSyncCompleted = syncCompleted.on

export class SyncManager {
  readonly #config: SyncConfig
  #credentials: Credentials | null = null
  #isAvailable = false
  #isCycleWanted = false
  /** The cycle that is being started or is running. Callers that want one meanwhile get the same promise. */
  #cycle: Promise<SyncResult> | null = null
  #run: SyncRun | null = null
  #areRowsDone = false
  #waitingForRows: ((isReady: boolean) => void)[] = []

  #lastCompletedAt: Date | null = null
  #lastError: string | null = null
  #wasPartial = false
  #isReadyForAnalysis = false
  /**
   * How often sync has been unavailable (offline, locked or asleep), and the same number when the current cycle began.
   * If they differ, other devices may have written something that this cycle doesn't bring.
   */
  #outages = 0
  #outagesAtStart = 0
  #lastAwakeAt = Date.now()

  readonly #gate = new WritingGate(() => this.#startIfPossible())
  #debounce: ReturnType<typeof setTimeout> | undefined
  #tick: ReturnType<typeof setInterval> | undefined
  #subscriptions: (() => void)[] = []

  constructor(config: SyncConfig) {
    this.#config = config
    this.#subscribe()
  }

  #subscribe() {
    if (this.#subscriptions.length > 0) return
    this.#subscriptions = [
      onAppStateChanged((state) => this.#handleAppState(state)),
      onLocalWrite(() => this.onLocalChange()),
    ]
    this.#isAvailable = isSyncPossible(getAppState())
  }

  initialize(userId: string, accessToken: string): void {
    this.#subscribe()
    this.#credentials = { userId, accessToken }
    clearInterval(this.#tick)
    this.#lastAwakeAt = Date.now()
    this.#tick = setInterval(() => this.#syncWhenDue(), this.#config.periodicIntervalMs)
    this.#requestCycle()
  }

  /** Also gives the token to the running cycle, which can last longer than the token that it began with. */
  updateAccessToken(accessToken: string): void {
    if (this.#credentials) this.#credentials.accessToken = accessToken
    // Never give a cycle the token of another account: the backend would show it an empty journal, and it would take
    // all deletions of this device for pushed.
    if (getSessionTokenService().getUserId() === this.#run?.userId) this.#run.useToken(accessToken)
    // The last cycle may not have started because its token had expired.
    if (this.#isCycleWanted) this.#startIfPossible()
  }

  /** Call this before closing the journal. `initialize` starts the manager again. */
  stop(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    clearTimeout(this.#debounce)
    clearInterval(this.#tick)
    this.#gate.reset()
    this.#credentials = null
    this.#isCycleWanted = false
    this.#lastCompletedAt = null
    this.#lastError = null
    this.#wasPartial = false
    this.#isReadyForAnalysis = false
    this.#cancelCycle()
    forgetUnconfirmedVersions()
    this.#tellWindows()
  }

  /** Kills the running cycle. Its callers get the result "cancelled", and the state of this manager stays as it is. */
  #cancelCycle() {
    const run = this.#run
    this.#run = null
    this.#cycle = null
    run?.kill()
  }

  // ---- when a cycle starts

  #handleAppState(state: AppStateSnapshot) {
    const wasAvailable = this.#isAvailable
    this.#isAvailable = isSyncPossible(state)
    if (wasAvailable && !this.#isAvailable) {
      this.#noteOutage()
      if (this.#run?.mode === 'upgrade') {
        this.#cancelCycle()
        this.#isCycleWanted = true
      }
    }
    if (!wasAvailable && this.#isAvailable) this.#startIfPossible()
    this.#tellWindows()
  }

  /** Other devices may have worked on the journal during an outage, so the analysis has to wait for the next cycle. */
  #noteOutage() {
    this.#isReadyForAnalysis = false
    this.#outages++
  }

  /** Counts a sleep as an outage: after waking up, a laptop may be online again before the program saw it offline. */
  #detectSleep() {
    const now = Date.now()
    if (now - this.#lastAwakeAt > SLEEP_MS) this.#noteOutage()
    this.#lastAwakeAt = now
  }

  /** Starts one cycle for several writes in a row, some seconds after the last of them. */
  onLocalChange(): void {
    clearTimeout(this.#debounce)
    this.#debounce = setTimeout(() => this.#requestCycle(), this.#config.debounceMs)
  }

  #syncWhenDue() {
    this.#detectSleep()
    // The clock may have been set back since then. With a negative age, the next cycle would wait for hours.
    const age = Math.abs(Date.now() - (this.#lastCompletedAt?.getTime() ?? 0))
    if (!this.#run && this.#isAvailable && age >= this.#config.periodicIntervalMs) this.#requestCycle()
  }

  notifyWritingActivity(_source: string): void {
    this.#gate.noteActivity(this.#isCycleWanted && !this.#run && this.#isAvailable)
  }

  #requestCycle() {
    this.#isCycleWanted = true
    this.#startIfPossible()
  }

  #startIfPossible() {
    const { appState, journalUpdate } = getAppState()
    if (appState === 'APP_UPDATING' && journalUpdate.status === 'error') return // until the user tries again
    if (!this.#isAvailable || this.#run) return
    if (!this.#isCycleWanted) return this.#gate.endDelay()
    if (!this.#gate.shouldWait()) void this.#start()
  }

  /** Starts a cycle at once, even while the user is typing. */
  async forceSync(): Promise<SyncResult> {
    if (!this.#isAvailable) return failedSyncResult('Sync unavailable - internet or backend not available')
    if (this.#run) return failedSyncResult(IN_PROGRESS)
    clearTimeout(this.#debounce)
    return this.#start()
  }

  // ---- one cycle

  #start(): Promise<SyncResult> {
    return this.#cycle ?? this.#trackCycle(this.#runCycle())
  }

  #trackCycle(running: Promise<SyncResult>): Promise<SyncResult> {
    const cycle = running
      .catch((error) => {
        log.error('Sync failed', { error: errorText(error) })
        return failedSyncResult('Orvale update could not start')
      })
      .then((result) => {
        if (this.#cycle !== cycle) return result
        this.#cycle = null
        if (!result.success && getAppState().appState === 'APP_UPDATING') reportJournalUpdate('error')
        return result
      })
    this.#cycle = cycle
    return cycle
  }

  async #runCycle(): Promise<SyncResult> {
    this.#outagesAtStart = this.#outages
    const mode = getAppState().appState === 'APP_UPDATING' ? 'upgrade' : 'normal'
    const accessToken = await getSessionTokenService().getFreshAccessToken()
    if (accessToken && this.#credentials) this.#credentials.accessToken = accessToken
    if (!this.#isAvailable || (mode === 'upgrade' && getAppState().appState !== 'APP_UPDATING')) {
      return failedSyncResult(CANCELLED)
    }
    return this.#runWorker(mode, this.#credentials)
  }

  async #runWorker(mode: SyncWorkerMode, credentials: Credentials | null): Promise<SyncResult> {
    const refusal = findReasonNotToSync(mode, credentials)
    if (refusal || !credentials) {
      // Show an error, since the window must not say that everything is synced while nothing can be sent.
      this.#lastError = refusal ?? MISSING_CREDENTIALS
      this.#tellWindows()
      return failedSyncResult(this.#lastError)
    }
    if (this.#run) return failedSyncResult(IN_PROGRESS)
    if (mode !== 'restore') {
      this.#gate.endDelay()
      this.#isCycleWanted = false
    }
    if (mode === 'upgrade') reportJournalUpdate('running', 0)
    this.#lastError = null
    this.#wasPartial = false

    let run: SyncRun
    try {
      const { supabaseUrl, supabasePublishableKey } = this.#config
      const settings = { attachmentsDir: getAttachmentsDir(), supabaseUrl, supabasePublishableKey }
      run = startSyncRun({ mode, ...credentials, ...settings, encryptionKey: getDEKHex() }, (report) => {
        if (this.#run !== run) return
        if (report.type === 'progress') reportJournalUpdate('running', report.processed)
        else if (mode === 'normal') this.#handleRowsDone(report.pulled)
      })
    } catch (error) {
      log.error('Failed to start utility process', { error: errorText(error) })
      this.#lastError = errorText(error, 'Failed to start sync process')
      this.#tellWindows()
      return failedSyncResult(this.#lastError)
    }
    this.#run = run
    this.#areRowsDone = false
    this.#tellWindows()
    const { result, code } = await run.end
    if (this.#run !== run) return failedSyncResult(CANCELLED)
    this.#run = null
    return this.#handleResult(mode, mode === 'upgrade' ? confirmUpgrade(result, code, credentials.userId) : result)
  }

  /**
   * Called when a cycle has exchanged everything except photos. After a first sign-in these take hours, so the analysis
   * doesn't wait for them.
   */
  #handleRowsDone(pulled: TablePullResult[]) {
    this.#areRowsDone = true
    if (this.#hadOutage) return // those who are waiting need the cycle after this one
    this.#isReadyForAnalysis = hasPulledForAnalysis(pulled)
    for (const resolve of this.#waitingForRows.splice(0)) resolve(this.#isReadyForAnalysis)
  }

  /** Whether sync has been unavailable since the current cycle began. */
  get #hadOutage(): boolean {
    return this.#outages > this.#outagesAtStart
  }

  /** Whether a cycle is exchanging rows. Photos don't count. The derived analysis pauses during this time. */
  isExchangingRows(): boolean {
    return this.#run !== null && !this.#areRowsDone
  }

  #handleResult(mode: SyncWorkerMode, result: SyncResult): SyncResult {
    if (result.success && mode === 'upgrade') this.#isReadyForAnalysis = true
    if (result.success && mode === 'normal') {
      this.#lastCompletedAt = new Date()
      this.#isReadyForAnalysis = !this.#hadOutage
    } else if (result.outcome === 'partial' && mode === 'normal') {
      this.#wasPartial = true
      this.#isReadyForAnalysis = !this.#hadOutage && canAnalyzeAfterSync(result)
      log.warn('Sync completed partially', getFailedTables(result))
    } else if (!result.success) {
      this.#lastError = result.error ?? 'Unknown error'
      log.error('Sync failed', { error: this.#lastError })
    }
    this.#tellWindows()
    if (mode === 'normal' && isCompleteExceptPhotos(result)) syncCompleted.emit(result)
    // Wait until `#trackCycle` has cleared `#cycle`. Before that, no new cycle can start.
    if (mode !== 'restore') setImmediate(() => this.#startNextIfNeeded(mode, result))
    return result
  }

  /**
   * Starts the next cycle at once if something was written during the last one, or if photos are left. An update of the
   * journal transfers no photos, so a normal cycle always follows it.
   */
  #startNextIfNeeded(mode: SyncWorkerMode, result: SyncResult) {
    if (!this.#credentials) return
    if (mode === 'normal' && /jwt expired/i.test(result.error ?? '')) return void this.#retryWithNewToken()
    const hasMore = shouldSyncMorePhotos(result) || (mode === 'upgrade' && result.success)
    if (hasMore) this.#isCycleWanted = true
    // After a failure, another cycle would fail as well. If one is wanted, it starts once sync is possible again.
    if (result.outcome !== 'failed') this.#startIfPossible()
  }

  async #retryWithNewToken() {
    if (!this.#isAvailable) return
    const outcome = await getSessionTokenService().refresh()
    if (outcome.type !== 'success' || !this.#credentials) return
    this.#credentials.accessToken = outcome.accessToken
    this.#requestCycle()
  }

  // ---- work that waits for a cycle

  /** Waits for a cycle if necessary. Returns whether the analysis can start without missing what other devices did. */
  async ensureSyncedBeforeAnalysis(): Promise<boolean> {
    this.#detectSleep()
    if (!this.#isAvailable) return false
    if (!this.isExchangingRows() && this.#isReadyForAnalysis) return true
    const outages = this.#outages
    return new Promise((resolve) => {
      this.#waitingForRows.push(resolve)
      void this.#nextResult().then((result) => resolve(this.#outages === outages && canAnalyzeAfterSync(result)))
    })
  }

  /** Does the same for writing a chapter, which needs all tables, even other devices' chapters, but no photos. */
  async ensureSyncedBeforeSynthesis(): Promise<boolean> {
    this.#detectSleep()
    if (!this.#isAvailable) return false
    const isUpToDate = this.#isReadyForAnalysis && this.#lastCompletedAt && !this.#wasPartial && !this.#lastError
    if (!this.#run && isUpToDate) return true
    const outages = this.#outages
    return isCompleteExceptPhotos(await this.#nextResult()) && this.#outages === outages
  }

  async #nextResult(): Promise<SyncResult> {
    // After an outage, the current cycle isn't enough: wait for its end, and start another one. Listeners of
    // `onSyncCompleted` get here too, before `#cycle` is cleared.
    if (this.#cycle && this.#hadOutage) await this.#cycle
    // A new cycle pushes all local changes, so cancel the timer for them. A running one may have missed the latest.
    if (!this.#run) clearTimeout(this.#debounce)
    return this.#start()
  }

  /** Pulls the user's whole journal into the open, empty database. */
  async restoreBeforeUnlock(userId: string, accessToken: string): Promise<SyncResult> {
    if (this.hasActiveSyncWorker()) return failedSyncResult('Sync worker already active')
    return this.#trackCycle(this.#runWorker('restore', { userId, accessToken }))
  }

  hasActiveSyncWorker(): boolean {
    return this.#cycle !== null || this.#run !== null
  }

  // ---- the update of an older journal

  async retryJournalUpdate(): Promise<SyncResult> {
    if (this.#run) return this.#cycle ?? failedSyncResult(IN_PROGRESS)
    if (!isUnlocked() || !isDatabaseInitialized()) return failedSyncResult('Journal is locked')
    const { capabilities, user } = getAppState()
    if (!capabilities.canUseAuth || !user || !getStoredAccessToken()) return failedSyncResult('Update unavailable')
    this.#isCycleWanted = true
    reportJournalUpdate('pending', 0) // this can make sync available, which already starts the cycle
    return this.#start()
  }

  /** Cancels the update, because the user wants to write first. It starts again after the next unlock. */
  continueOfflineDuringUpdate(): void {
    if (getAppState().appState !== 'APP_UPDATING') return
    this.#isCycleWanted = false
    this.#cancelCycle()
    reportJournalUpdate('deferred')
  }

  // ---- the status for the windows

  getStatus(): SyncStatusPayload['status'] {
    if (this.#run) return 'syncing'
    if (this.#lastError) return 'error'
    return this.#wasPartial || isSyncPaused(getAppState()) ? 'partial' : 'idle'
  }

  getLastSyncCompletedAt(): string | null {
    return this.#lastCompletedAt?.toISOString() ?? null
  }

  #tellWindows() {
    const lastSyncCompletedAt = this.getLastSyncCompletedAt()
    notifyWindows('sync:status-changed', { status: this.getStatus(), lastSyncCompletedAt })
  }
}

const isSyncPossible = ({ appState, capabilities }: AppStateSnapshot) =>
  capabilities.canUseSync && (appState === 'APP_UNLOCKED' || appState === 'APP_UPDATING')

/**
 * Whether sync is paused although the backend can be reached: because an update was postponed, or until the user signs
 * in again. The window must not say then that everything is synced.
 */
const isSyncPaused = ({ appState, capabilities, availabilityReason }: AppStateSnapshot) =>
  availabilityReason === 'ok' &&
  (appState === 'APP_UNLOCKED_NEEDS_REAUTH' || (appState === 'APP_UNLOCKED' && !capabilities.canUseSync))

function reportJournalUpdate(status: Parameters<typeof setJournalUpdateState>[0], processed?: number) {
  setJournalUpdateState(status, processed)
  recomputeAppState()
}

const MISSING_CREDENTIALS = 'Not initialized - missing credentials'

/** Returns why a cycle can't start, or null if it can. */
function findReasonNotToSync(mode: SyncWorkerMode, credentials: Credentials | null): string | null {
  const session = getSessionTokenService()
  if (!credentials?.userId || !credentials.accessToken) {
    log.error('Sync aborted: missing credentials')
    return MISSING_CREDENTIALS
  }
  if (session.getUserId() !== credentials.userId) return 'Authenticated account mismatch'
  if (session.isTokenExpired(credentials.accessToken)) {
    log.error('Sync aborted: access token expired')
    return 'Access token expired'
  }
  const isJournalThere = mode === 'restore' ? isDatabaseOpen() : isDatabaseInitialized()
  if (isJournalThere && isUnlocked()) return null
  log.error('Sync aborted: database not ready or encryption locked')
  return 'Database not initialized or encryption locked'
}

/**
 * Notes in the user cache that the journal has been updated. Returns a failed result instead if the account, the key or
 * the app state is no longer the same as when the update began.
 */
function confirmUpgrade(result: SyncResult, code: number | null, userId: string): SyncResult {
  const isVerified =
    result.success &&
    result.upgradeVerified &&
    code === 0 &&
    loadUserCache()?.user_id === userId &&
    isUnlocked() &&
    getSessionTokenService().getUserId() === userId &&
    getAppState().appState === 'APP_UPDATING'
  if (!isVerified) {
    return result.success ? failedSyncResult('Update verification was not received') : result
  }
  try {
    if (updateUserCache({ sync_crypto_version: 2 })) return result
  } catch (error) {
    log.error('Update could not be noted', { error: errorText(error) })
  }
  return failedSyncResult('Orvale update could not be saved')
}

let syncManager: SyncManager | null = null

export function initSyncManager(config: SyncConfig): SyncManager {
  shutdownSyncManager()
  syncManager = new SyncManager(config)
  return syncManager
}

export const getSyncManager = () => syncManager

export function shutdownSyncManager(): void {
  syncManager?.stop()
  syncManager = null
}
