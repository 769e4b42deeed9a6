/**
 * Keeps the journal in sync with its encrypted copy on the backend. It decides when a sync cycle is due, runs it in a
 * worker process, and tells the windows how it ended. Only one cycle runs at a time.
 *
 *     local change, timer or request ──▶ requested ──▶ running ──▶ idle, partial or error
 *
 * This state is only kept in memory. When the program starts again, it runs a cycle first.
 */

import type { SyncConfig } from '#config/environment.ts'
import { createEvent } from '#services/in-process-event.ts'
import { createLogger } from '#services/logging/logger.ts'
import {
  failedSyncResult,
  type SyncReport,
  type SyncResult,
  type SyncWorkerMode,
  type TablePullResult,
} from '#services/sync/worker-messages.ts'
import type { AppStateSnapshot } from '#shared/app-state.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import type { SyncStatusPayload } from '#shared/sync-status.ts'
import { getAppState, getStoredAccessToken, onAppStateChanged, recomputeAppState } from '../app-state/app-state.ts'
import { setJournalUpdateState } from '../app-state/journal-update.ts'
import { getDEKHex, isUnlocked } from '../crypto/unlocked-key.ts'
import { isDatabaseInitialized } from '../db/connection.ts'
import { onLocalWrite } from '../db-ops/records.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { getAttachmentsDir } from '../paths.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { hashUnconfirmedVersions } from './pushed-rows.ts'
import {
  canAnalyzeAfterSync,
  getFailedTables,
  hasPulledAnalysisTables,
  isCompleteExceptImages,
  shouldSyncMoreImages,
} from './results.ts'
import { type Credentials, findReasonNotToSync, isSyncPaused, isSyncPossible } from './start-conditions.ts'
import { type SyncRun, startSyncRun } from './sync-run.ts'
import { verifyAndSaveUpgrade } from './verify-and-save-upgrade.ts'
import { WritingGate } from './writing-gate.ts'

const log = createLogger('SyncManager')

const IN_PROGRESS = 'Sync already in progress'
const CANCELLED = 'Sync cancelled'
const NO_CREDENTIALS: Credentials = { userId: '', accessToken: '' }

/** If the periodic timer hasn't run for this long, the computer was asleep. */
const SLEEP_MS = 3 * 60_000

const syncCompleted = createEvent<SyncResult>('sync-completed')

/**
 * Adds a listener that is called after each cycle that has exchanged everything, except perhaps images. Analysis and
 * chapters wait for this, because they have to know what other devices have done.
 */
export const onSyncCompleted = syncCompleted.on

export class SyncManager {
  readonly #config: SyncConfig
  #credentials: Credentials | null = null
  #subscriptions: (() => void)[] = []

  // When to start a cycle
  #syncAvailable = false
  #syncRequested = false
  readonly #writingGate = new WritingGate(() => this.#evaluateAndStartSync())
  #debounceTimer: ReturnType<typeof setTimeout> | undefined
  #periodicTimer: ReturnType<typeof setInterval> | undefined

  // The current cycle
  /** Resolves with the result of the cycle that is starting or running. Null if there is none. */
  #activeCycle: Promise<SyncResult> | null = null
  /** The worker process of the cycle. Null while the cycle is still starting. */
  #activeRun: SyncRun | null = null
  /** Whether the cycle has exchanged everything except images. */
  #areRowsDone = false
  /** Callbacks to call when the cycle has exchanged all rows. Their argument says whether the analysis can start. */
  #rowsDoneCallbacks: ((isReady: boolean) => void)[] = []

  // The last cycle
  #lastSyncCompletedAt: Date | null = null
  #lastError: string | null = null
  #lastSyncWasPartial = false

  /** Whether the analysis can start without another cycle. */
  #analysisSyncReady = false
  /**
   * How often sync was interrupted, because the program was offline or locked, or the computer was asleep. Other
   * devices may have changed the journal each time, so the analysis needs a cycle that began after the last
   * interruption.
   */
  #interruptionCount = 0
  #wasCycleInterrupted = () => false
  #lastAwakeAt = Date.now()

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
    this.#syncAvailable = isSyncPossible(getAppState())
  }

  /** Call this when the journal is unlocked. Starts the first cycle. */
  initialize(userId: string, accessToken: string): void {
    this.#subscribe()
    this.#credentials = { userId, accessToken }
    clearInterval(this.#periodicTimer)
    this.#lastAwakeAt = Date.now()
    this.#periodicTimer = setInterval(() => this.#requestCycleWhenDue(), this.#config.periodicIntervalMs)
    this.#requestCycle()
  }

  /** Also gives the token to the running cycle, because the cycle can last longer than its first token is valid. */
  updateAccessToken(accessToken: string): void {
    if (this.#credentials) this.#credentials.accessToken = accessToken
    // Never give a cycle the token of another account. With that token, the backend returns none of this user's rows,
    // as if they had never been pushed. The cycle would then wrongly conclude that it doesn't have to push this
    // device's deletions.
    const isSameAccount = getSessionTokenService().getUserId() === this.#activeRun?.userId
    if (isSameAccount) this.#activeRun?.useToken(accessToken)
    // If the previous token had expired, the requested cycle hasn't started. Start it now.
    if (this.#syncRequested) this.#evaluateAndStartSync()
  }

  /** Call this before closing the journal. `initialize` starts the manager again. */
  stop(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    clearTimeout(this.#debounceTimer)
    clearInterval(this.#periodicTimer)
    this.#writingGate.reset()
    this.#credentials = null
    this.#syncRequested = false
    this.#lastSyncCompletedAt = null
    this.#lastError = null
    this.#lastSyncWasPartial = false
    this.#analysisSyncReady = false
    this.#cancelCycle()
    hashUnconfirmedVersions()
    this.#notifyStatusChange()
  }

  // ---- deciding when to start a cycle

  #handleAppState(state: AppStateSnapshot) {
    const wasAvailable = this.#syncAvailable
    this.#syncAvailable = isSyncPossible(state)
    if (wasAvailable && !this.#syncAvailable) {
      this.#noteInterruption()
      this.#restartUpgradeLater()
    }
    if (!wasAvailable && this.#syncAvailable) this.#evaluateAndStartSync()
    this.#hashRowsAfterLock()
    this.#notifyStatusChange()
  }

  /** Waits for the end of a running cycle. Locking doesn't end it, so it can still push more rows. */
  #hashRowsAfterLock() {
    if (!isUnlocked() && !this.#activeRun) hashUnconfirmedVersions()
  }

  /** Cancels a running journal update. The update starts again as soon as sync is available. */
  #restartUpgradeLater() {
    if (this.#activeRun?.mode !== 'upgrade') return
    this.#cancelCycle()
    this.#syncRequested = true
  }

  /** Starts one cycle for several writes in a row, some seconds after the last of them. */
  onLocalChange(): void {
    clearTimeout(this.#debounceTimer)
    this.#debounceTimer = setTimeout(() => this.#requestCycle(), this.#config.debounceMs)
  }

  #requestCycleWhenDue() {
    this.#detectSleep()
    if (this.#activeRun || !this.#syncAvailable) return
    // The clock may have been set back since the last cycle. Without `Math.abs`, sync would then pause for hours.
    const msSinceLastSync = Math.abs(Date.now() - (this.#lastSyncCompletedAt?.getTime() ?? 0))
    if (msSinceLastSync >= this.#config.periodicIntervalMs) this.#requestCycle()
  }

  /** Call this while the user is typing. Cycles that weren't started yet are delayed. */
  notifyWritingActivity(_source: string): void {
    const isCycleWaiting = this.#syncRequested && !this.#activeRun && this.#syncAvailable
    this.#writingGate.noteActivity(isCycleWaiting)
  }

  #requestCycle() {
    this.#syncRequested = true
    this.#evaluateAndStartSync()
  }

  /** Starts a cycle if one is requested and nothing prevents it. */
  #evaluateAndStartSync() {
    const { appState, journalUpdate } = getAppState()
    const hasUpdateFailed = appState === 'APP_UPDATING' && journalUpdate.status === 'error'
    if (hasUpdateFailed) return // until the user tries again
    if (!this.#syncAvailable || this.#activeRun) return
    if (!this.#syncRequested) return this.#writingGate.endDelay()
    if (!this.#writingGate.shouldWait()) void this.#startCycle()
  }

  /** Starts a cycle at once, even while the user is typing. */
  async forceSync(): Promise<SyncResult> {
    if (!this.#syncAvailable) return failedSyncResult('Sync unavailable - internet or backend not available')
    if (this.#activeRun) return failedSyncResult(IN_PROGRESS)
    clearTimeout(this.#debounceTimer)
    return this.#startCycle()
  }

  // ---- one cycle

  #startCycle(): Promise<SyncResult> {
    return this.#activeCycle ?? this.#trackCycle(this.#runCycle())
  }

  /**
   * Keeps the promise in `#activeCycle` until the cycle has ended. If the cycle throws an error, the promise resolves
   * with a failed result.
   */
  #trackCycle(running: Promise<SyncResult>): Promise<SyncResult> {
    const cycle = running
      .catch((error) => {
        log.error('Sync failed', { error: getErrorMessage(error) })
        return failedSyncResult('Orvale update could not start')
      })
      .then((result) => {
        const wasCancelled = this.#activeCycle !== cycle
        if (wasCancelled) return result
        this.#activeCycle = null
        if (!result.success && getAppState().appState === 'APP_UPDATING') reportJournalUpdate('error')
        return result
      })
    this.#activeCycle = cycle
    return cycle
  }

  async #runCycle(): Promise<SyncResult> {
    this.#wasCycleInterrupted = this.#watchInterruptions()
    const mode = getAppState().appState === 'APP_UPDATING' ? 'upgrade' : 'normal'
    const accessToken = await getSessionTokenService().getFreshAccessToken()
    if (accessToken && this.#credentials) this.#credentials.accessToken = accessToken
    const isUpgradeObsolete = mode === 'upgrade' && getAppState().appState !== 'APP_UPDATING'
    if (!this.#syncAvailable || isUpgradeObsolete) return failedSyncResult(CANCELLED)
    return this.#runWorker(mode, this.#credentials ?? NO_CREDENTIALS)
  }

  async #runWorker(mode: SyncWorkerMode, credentials: Credentials): Promise<SyncResult> {
    const reason = findReasonNotToSync(mode, credentials)
    if (reason) return this.#failToStart(reason)
    if (this.#activeRun) return failedSyncResult(IN_PROGRESS)
    if (mode !== 'restore') {
      this.#writingGate.endDelay()
      this.#syncRequested = false
    }
    if (mode === 'upgrade') reportJournalUpdate('running', 0)
    this.#lastError = null
    this.#lastSyncWasPartial = false

    let run: SyncRun
    try {
      run = this.#startWorker(mode, credentials)
    } catch (error) {
      log.error('Failed to start utility process', { error: getErrorMessage(error) })
      return this.#failToStart(getErrorMessage(error, 'Failed to start sync process'))
    }
    this.#activeRun = run
    this.#areRowsDone = false
    this.#notifyStatusChange()
    const { result, code } = await run.end
    const wasCancelled = this.#activeRun !== run
    if (wasCancelled) return failedSyncResult(CANCELLED)
    this.#activeRun = null
    return this.#handleResult(
      mode,
      mode === 'upgrade' ? verifyAndSaveUpgrade(result, code, credentials.userId) : result,
    )
  }

  /** Shows the error, because the window must not say that everything is synced while nothing can be sent. */
  #failToStart(reason: string): SyncResult {
    this.#lastError = reason
    this.#notifyStatusChange()
    return failedSyncResult(reason)
  }

  #startWorker(mode: SyncWorkerMode, credentials: Credentials): SyncRun {
    const { supabaseUrl, supabasePublishableKey } = this.#config
    const settings = { attachmentsDir: getAttachmentsDir(), supabaseUrl, supabasePublishableKey }
    const run = startSyncRun({ mode, ...credentials, ...settings, encryptionKey: getDEKHex() }, (report) => {
      if (this.#activeRun === run) this.#handleReport(mode, report)
    })
    return run
  }

  #handleReport(mode: SyncWorkerMode, report: SyncReport) {
    if (report.type === 'progress') reportJournalUpdate('running', report.processed)
    else if (mode === 'normal') this.#handleRowsDone(report.pulled)
  }

  /**
   * Called when a cycle has exchanged everything except images. After the first sign-in, the images can take hours, so
   * the analysis doesn't wait for them.
   */
  #handleRowsDone(pullResults: TablePullResult[]) {
    this.#areRowsDone = true
    if (this.#wasCycleInterrupted()) return // the analysis has to wait for the next cycle
    this.#analysisSyncReady = hasPulledAnalysisTables(pullResults)
    for (const callback of this.#rowsDoneCallbacks.splice(0)) callback(this.#analysisSyncReady)
  }

  /** Kills the running cycle. Its callers get the result "cancelled". */
  #cancelCycle() {
    const run = this.#activeRun
    this.#activeRun = null
    this.#activeCycle = null
    run?.kill()
  }

  // ---- after a cycle

  #handleResult(mode: SyncWorkerMode, result: SyncResult): SyncResult {
    if (result.success) this.#handleSuccess(mode)
    else if (mode === 'normal' && result.outcome === 'partial') this.#handlePartialResult(result)
    else this.#handleFailure(result)
    this.#hashRowsAfterLock()
    this.#notifyStatusChange()
    if (mode === 'normal' && isCompleteExceptImages(result)) syncCompleted.emit(result)
    // Wait until `#trackCycle` has cleared `#activeCycle`. Before that, no new cycle can start.
    if (mode !== 'restore') setImmediate(() => this.#startNextIfNeeded(mode, result))
    return result
  }

  #handleSuccess(mode: SyncWorkerMode) {
    if (mode === 'upgrade') this.#analysisSyncReady = true
    if (mode !== 'normal') return
    this.#lastSyncCompletedAt = new Date()
    this.#analysisSyncReady = !this.#wasCycleInterrupted()
  }

  #handlePartialResult(result: SyncResult) {
    this.#lastSyncWasPartial = true
    this.#analysisSyncReady = !this.#wasCycleInterrupted() && canAnalyzeAfterSync(result)
    log.warn('Sync completed partially', getFailedTables(result))
  }

  #handleFailure(result: SyncResult) {
    this.#lastError = result.error ?? 'Unknown error'
    log.error('Sync failed', { error: this.#lastError })
  }

  /**
   * Starts the next cycle at once if something was written during the last one, or if images are left. A journal update
   * transfers no images, so a normal cycle always follows it.
   */
  #startNextIfNeeded(mode: SyncWorkerMode, result: SyncResult) {
    if (!this.#credentials) return
    const hasTokenExpired = mode === 'normal' && /jwt expired/i.test(result.error ?? '')
    if (hasTokenExpired) {
      void this.#retryWithNewToken()
      return
    }
    const hasCompletedUpgrade = mode === 'upgrade' && result.success
    if (hasCompletedUpgrade || shouldSyncMoreImages(result)) this.#syncRequested = true
    // After a failure, another cycle would fail as well. So a requested cycle waits until sync becomes available again.
    if (result.outcome !== 'failed') this.#evaluateAndStartSync()
  }

  async #retryWithNewToken() {
    if (!this.#syncAvailable) return
    const refresh = await getSessionTokenService().refresh()
    if (refresh.type !== 'success' || !this.#credentials) return
    this.#credentials.accessToken = refresh.accessToken
    this.#requestCycle()
  }

  // ---- work that needs the latest changes from other devices

  /** Waits for a cycle if necessary. Returns whether the analysis of entries can start. */
  async ensureSyncedBeforeAnalysis(): Promise<boolean> {
    this.#detectSleep()
    if (!this.#syncAvailable) return false
    if (!this.isExchangingRows() && this.#analysisSyncReady) return true
    const wasInterrupted = this.#watchInterruptions()
    return new Promise((resolve) => {
      // Resolve as soon as all rows are exchanged, because images can take hours after that. If the cycle ends before
      // all rows are exchanged, its result says whether the analysis can start. Only the first call of `resolve` has an
      // effect.
      this.#rowsDoneCallbacks.push(resolve)
      void this.#getNextResult().then((result) => {
        resolve(!wasInterrupted() && canAnalyzeAfterSync(result))
      })
    })
  }

  /**
   * Waits for a cycle if necessary. Returns whether chapters can be written. They can be written when all tables are
   * synced, even the chapters of other devices. Images aren't needed.
   */
  async ensureSyncedBeforeSynthesis(): Promise<boolean> {
    this.#detectSleep()
    if (!this.#syncAvailable) return false
    const hasSyncedAllTables = this.#lastSyncCompletedAt && !this.#lastSyncWasPartial && !this.#lastError
    if (!this.#activeRun && this.#analysisSyncReady && hasSyncedAllTables) return true
    const wasInterrupted = this.#watchInterruptions()
    const result = await this.#getNextResult()
    return !wasInterrupted() && isCompleteExceptImages(result)
  }

  /** Returns the result of the current cycle, or of a new one if the current one was interrupted. */
  async #getNextResult(): Promise<SyncResult> {
    // If the current cycle was interrupted, wait until it has ended completely. Only then can the next one start.
    if (this.#activeCycle && this.#wasCycleInterrupted()) await this.#activeCycle
    // The new cycle pushes all local changes, so the delayed cycle isn't needed any more. But if a cycle is already
    // running, keep the delayed one, because the running cycle may have missed the latest changes.
    if (!this.#activeRun) clearTimeout(this.#debounceTimer)
    return this.#startCycle()
  }

  /** Returns whether a cycle is exchanging rows. It may go on with images after that. */
  isExchangingRows(): boolean {
    return this.#activeRun !== null && !this.#areRowsDone
  }

  /** Returns a function that tells whether sync has been interrupted since `#watchInterruptions` was called. */
  #watchInterruptions(): () => boolean {
    const countBefore = this.#interruptionCount
    return () => this.#interruptionCount > countBefore
  }

  #noteInterruption() {
    this.#analysisSyncReady = false
    this.#interruptionCount++
  }

  /**
   * Counts sleep as an interruption. After waking up, a laptop can be online again before the program has noticed that
   * it was offline.
   */
  #detectSleep() {
    const now = Date.now()
    if (now - this.#lastAwakeAt > SLEEP_MS) this.#noteInterruption()
    this.#lastAwakeAt = now
  }

  // ---- restoring and updating a journal

  /** Pulls the user's whole journal into the open, empty database. */
  async restoreBeforeUnlock(userId: string, accessToken: string): Promise<SyncResult> {
    if (this.hasActiveSyncWorker()) return failedSyncResult('Sync worker already active')
    return this.#trackCycle(this.#runWorker('restore', { userId, accessToken }))
  }

  hasActiveSyncWorker(): boolean {
    return this.#activeCycle !== null || this.#activeRun !== null
  }

  /** Starts the journal update again after it has failed or was postponed. */
  async retryJournalUpdate(): Promise<SyncResult> {
    if (this.#activeRun) return this.#activeCycle ?? failedSyncResult(IN_PROGRESS)
    if (!isUnlocked() || !isDatabaseInitialized()) return failedSyncResult('Journal is locked')
    const { capabilities, user } = getAppState()
    const canUpdate = capabilities.canUseAuth && user && getStoredAccessToken()
    if (!canUpdate) return failedSyncResult('Update unavailable')
    this.#syncRequested = true
    reportJournalUpdate('pending', 0) // this can make sync available, which already starts the cycle
    return this.#startCycle()
  }

  /** Postpones the journal update, because the user wants to write first. It starts again after the next unlock. */
  continueOfflineDuringUpdate(): void {
    if (getAppState().appState !== 'APP_UPDATING') return
    this.#syncRequested = false
    this.#cancelCycle()
    reportJournalUpdate('deferred')
  }

  // ---- the status for the windows

  getStatus(): SyncStatusPayload['status'] {
    if (this.#activeRun) return 'syncing'
    if (this.#lastError) return 'error'
    return this.#lastSyncWasPartial || isSyncPaused(getAppState()) ? 'partial' : 'idle'
  }

  getLastSyncCompletedAt(): string | null {
    return this.#lastSyncCompletedAt?.toISOString() ?? null
  }

  #notifyStatusChange() {
    const lastSyncCompletedAt = this.getLastSyncCompletedAt()
    notifyWindows('sync:status-changed', { status: this.getStatus(), lastSyncCompletedAt })
  }
}

/** Shows the progress of the journal update in the windows. */
function reportJournalUpdate(status: Parameters<typeof setJournalUpdateState>[0], processed?: number) {
  setJournalUpdateState(status, processed)
  recomputeAppState()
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
