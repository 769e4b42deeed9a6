/**
 * Keeps the journal and its encrypted copy on the backend alike: decides when to synchronise, runs one short-lived worker
 * at a time, and tells the windows how it went.
 *
 *     a local change, a minute, a wish ──▶ wanted ──▶ running ──▶ idle, partial or error
 *
 * Nothing of this outlives the process: the first cycle after a start finds out anew.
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
import { getDEKHex, isUnlocked } from '../crypto/held-key.ts'
import { isDatabaseInitialized, isDatabaseOpen } from '../db/connection.ts'
import { onLocalWrite } from '../db-ops/records.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { getAttachmentsDir } from '../paths.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { canAnalyzeAfterSync, describeGaps, hasMorePhotos, hasPulledForAnalysis, isWhole } from './results.ts'
import { type SyncRun, startSyncRun } from './sync-run.ts'
import { WritingGate } from './writing-gate.ts'

const log = createLogger('SyncManager')

interface Credentials {
  userId: string
  accessToken: string
}

const IN_PROGRESS = 'Sync already in progress'
const CANCELLED = 'Sync cancelled'

/** Only a machine that sleeps lets the regular look at the clock wait for so long. */
const SLEEP_MS = 3 * 60_000

const syncCompleted = createEvent<SyncResult>('sync-completed')

/** Derived work that waits for other devices hears here of every cycle after which only photos can be missing. */
export const onSyncCompleted = syncCompleted.on

export class SyncManager {
  readonly #config: SyncConfig
  #credentials: Credentials | null = null
  #isAvailable = false
  #isWanted = false
  /** The cycle that is being started or run. Whoever wants one meanwhile shares it. */
  #cycle: Promise<SyncResult> | null = null
  #run: SyncRun | null = null
  #areRowsDone = false
  #waitingForRows: ((isReady: boolean) => void)[] = []

  #lastCompletedAt: Date | null = null
  #lastError: string | null = null
  #wasPartial = false
  #isReadyForAnalysis = false
  /** Locks and outages, and how many there had been when the cycle began. In each, other devices may do more than it brings. */
  #outages = 0
  #outagesBefore = 0
  #awakeAt = Date.now()

  readonly #gate = new WritingGate(() => this.#evaluate())
  #debounce: ReturnType<typeof setTimeout> | undefined
  #tick: ReturnType<typeof setInterval> | undefined
  #subscriptions: (() => void)[] = []

  constructor(config: SyncConfig) {
    this.#config = config
    this.#subscribe()
  }

  #subscribe() {
    if (this.#subscriptions.length > 0) return
    this.#subscriptions = [onAppStateChanged((state) => this.#follow(state)), onLocalWrite(() => this.onLocalChange())]
    this.#isAvailable = isSyncPossible(getAppState())
  }

  initialize(userId: string, accessToken: string): void {
    this.#subscribe()
    this.#credentials = { userId, accessToken }
    clearInterval(this.#tick)
    this.#awakeAt = Date.now()
    this.#tick = setInterval(() => this.#syncWhenDue(), this.#config.periodicIntervalMs)
    this.#want()
  }

  /** A cycle can outlast the token that it began with. */
  updateAccessToken(accessToken: string): void {
    if (this.#credentials) this.#credentials.accessToken = accessToken
    // Under another account the backend would show this cycle an empty journal, and deletions would count as sent.
    if (getSessionTokenService().getUserId() === this.#run?.userId) this.#run.useToken(accessToken)
    // The cycle before may have been refused for want of it.
    if (this.#isWanted) this.#evaluate()
  }

  /** Before the journal is closed. A stopped manager can be initialised again. */
  stop(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    clearTimeout(this.#debounce)
    clearInterval(this.#tick)
    this.#gate.forget()
    this.#credentials = null
    this.#isWanted = false
    this.#lastCompletedAt = null
    this.#lastError = null
    this.#wasPartial = false
    this.#isReadyForAnalysis = false
    this.#drop()
    this.#tellWindows()
  }

  /** The end of a dropped cycle tells only those who wait for it. */
  #drop() {
    const run = this.#run
    this.#run = null
    this.#cycle = null
    run?.kill()
  }

  // ---- what makes it run

  #follow(state: AppStateSnapshot) {
    const wasAvailable = this.#isAvailable
    this.#isAvailable = isSyncPossible(state)
    if (wasAvailable && !this.#isAvailable) {
      this.#noteOutage()
      if (this.#run?.mode === 'upgrade') {
        this.#drop()
        this.#isWanted = true
      }
    }
    if (!wasAvailable && this.#isAvailable) this.#evaluate()
    this.#tellWindows()
  }

  /** What other devices did meanwhile has to be known before anything is analysed. */
  #noteOutage() {
    this.#isReadyForAnalysis = false
    this.#outages++
  }

  /** A laptop that wakes may be online again before anybody has seen it offline. */
  #noticeSleep() {
    const now = Date.now()
    if (now - this.#awakeAt > SLEEP_MS) this.#noteOutage()
    this.#awakeAt = now
  }

  /** A burst of writes gives one cycle, some seconds after the last. */
  onLocalChange(): void {
    clearTimeout(this.#debounce)
    this.#debounce = setTimeout(() => this.#want(), this.#config.debounceMs)
  }

  #syncWhenDue() {
    this.#noticeSleep()
    // Never negative: the clock may have been set back by hours since.
    const age = Math.abs(Date.now() - (this.#lastCompletedAt?.getTime() ?? 0))
    if (!this.#run && this.#isAvailable && age >= this.#config.periodicIntervalMs) this.#want()
  }

  notifyWritingActivity(_source: string): void {
    this.#gate.noteActivity(this.#isWanted && !this.#run && this.#isAvailable)
  }

  #want() {
    this.#isWanted = true
    this.#evaluate()
  }

  #evaluate() {
    const { appState, journalUpdate } = getAppState()
    if (appState === 'APP_UPDATING' && journalUpdate.status === 'error') return // until the user tries again
    if (!this.#isAvailable || this.#run) return
    if (!this.#isWanted) return this.#gate.open()
    if (!this.#gate.holdsBack()) void this.#start()
  }

  /** At once, also while the user writes. */
  async forceSync(): Promise<SyncResult> {
    if (!this.#isAvailable) return failedSyncResult('Sync unavailable - internet or backend not available')
    if (this.#run) return failedSyncResult(IN_PROGRESS)
    clearTimeout(this.#debounce)
    return this.#start()
  }

  // ---- one cycle

  #start(): Promise<SyncResult> {
    return this.#cycle ?? this.#hold(this.#runCycle())
  }

  #hold(running: Promise<SyncResult>): Promise<SyncResult> {
    const cycle = running
      .catch((error) => {
        log.error('Sync failed', { error: errorText(error) })
        return failedSyncResult('Orvale update could not start')
      })
      .then((result) => {
        if (this.#cycle !== cycle) return result
        this.#cycle = null
        if (!result.success && getAppState().appState === 'APP_UPDATING') reportUpdate('error')
        return result
      })
    this.#cycle = cycle
    return cycle
  }

  async #runCycle(): Promise<SyncResult> {
    this.#outagesBefore = this.#outages
    const mode = getAppState().appState === 'APP_UPDATING' ? 'upgrade' : 'normal'
    const accessToken = await getSessionTokenService().getFreshAccessToken()
    if (accessToken && this.#credentials) this.#credentials.accessToken = accessToken
    if (!this.#isAvailable || (mode === 'upgrade' && getAppState().appState !== 'APP_UPDATING')) {
      return failedSyncResult(CANCELLED)
    }
    return this.#runWorker(mode, this.#credentials)
  }

  async #runWorker(mode: SyncWorkerMode, credentials: Credentials | null): Promise<SyncResult> {
    const obstacle = findObstacle(mode, credentials)
    if (obstacle || !credentials) {
      // Nobody may read that all is synced while nothing can be sent.
      this.#lastError = obstacle ?? MISSING_CREDENTIALS
      this.#tellWindows()
      return failedSyncResult(this.#lastError)
    }
    if (this.#run) return failedSyncResult(IN_PROGRESS)
    if (mode !== 'restore') {
      this.#gate.open()
      this.#isWanted = false
    }
    if (mode === 'upgrade') reportUpdate('running', 0)
    this.#lastError = null
    this.#wasPartial = false

    let run: SyncRun
    try {
      const { supabaseUrl, supabasePublishableKey } = this.#config
      const places = { attachmentsDir: getAttachmentsDir(), supabaseUrl, supabasePublishableKey }
      run = startSyncRun({ mode, ...credentials, ...places, encryptionKey: getDEKHex() }, (news) => {
        if (this.#run !== run) return
        if (news.type === 'progress') reportUpdate('running', news.processed)
        else if (mode === 'normal') this.#leavePhotosToRun(news.pulled)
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
    return this.#conclude(mode, mode === 'upgrade' ? confirmUpgrade(result, code, credentials.userId) : result)
  }

  /** After a first sign-in they travel for hours, and nobody waits for them. */
  #leavePhotosToRun(pulled: TablePullResult[]) {
    this.#areRowsDone = true
    if (this.#wasCutOff) return // whoever waits now waits for the next cycle
    this.#isReadyForAnalysis = hasPulledForAnalysis(pulled)
    for (const answer of this.#waitingForRows.splice(0)) answer(this.#isReadyForAnalysis)
  }

  get #wasCutOff(): boolean {
    return this.#outages > this.#outagesBefore
  }

  /** Work that follows the journal rests meanwhile. */
  isExchangingRows(): boolean {
    return this.#run !== null && !this.#areRowsDone
  }

  #conclude(mode: SyncWorkerMode, result: SyncResult): SyncResult {
    if (result.success && mode === 'upgrade') this.#isReadyForAnalysis = true
    if (result.success && mode === 'normal') {
      this.#lastCompletedAt = new Date()
      this.#isReadyForAnalysis = !this.#wasCutOff
    } else if (result.outcome === 'partial' && mode === 'normal') {
      this.#wasPartial = true
      this.#isReadyForAnalysis = !this.#wasCutOff && canAnalyzeAfterSync(result)
      log.warn('Sync completed partially', describeGaps(result))
    } else if (!result.success) {
      this.#lastError = result.error ?? 'Unknown error'
      log.error('Sync failed', { error: this.#lastError })
    }
    this.#tellWindows()
    if (mode === 'normal' && isWhole(result)) syncCompleted.emit(result)
    // After the caller has let go of this cycle.
    if (mode !== 'restore') setImmediate(() => this.#continue(mode, result))
    return result
  }

  /** What was written meanwhile follows at once, and so do photos, which an update leaves to the next cycle. */
  #continue(mode: SyncWorkerMode, result: SyncResult) {
    if (!this.#credentials) return
    if (mode === 'normal' && /jwt expired/i.test(result.error ?? '')) return void this.#retryWithNewToken()
    const hasMore = hasMorePhotos(result) || (mode === 'upgrade' && result.success)
    if (hasMore) this.#isWanted = true
    // At once the next one would fail as well. Still wanted, it begins as soon as the line is back.
    if (result.outcome !== 'failed') this.#evaluate()
  }

  async #retryWithNewToken() {
    if (!this.#isAvailable) return
    const outcome = await getSessionTokenService().refresh()
    if (outcome.type !== 'success' || !this.#credentials) return
    this.#credentials.accessToken = outcome.accessToken
    this.#want()
  }

  // ---- who waits for it

  /** Whether the analysis can begin without missing what other devices did. */
  async ensureSyncedBeforeAnalysis(): Promise<boolean> {
    this.#noticeSleep()
    if (!this.#isAvailable) return false
    if (!this.isExchangingRows() && this.#isReadyForAnalysis) return true
    const outages = this.#outages
    return new Promise((answer) => {
      this.#waitingForRows.push(answer)
      void this.#nextResult().then((result) => answer(this.#outages === outages && canAnalyzeAfterSync(result)))
    })
  }

  /** A chapter needs everything, also the chapters that other devices wrote; but it doesn't wait for photos. */
  async ensureSyncedBeforeSynthesis(): Promise<boolean> {
    this.#noticeSleep()
    if (!this.#isAvailable) return false
    const isWholeNow = this.#isReadyForAnalysis && this.#lastCompletedAt && !this.#wasPartial && !this.#lastError
    if (!this.#run && isWholeNow) return true
    const outages = this.#outages
    return isWhole(await this.#nextResult()) && this.#outages === outages
  }

  async #nextResult(): Promise<SyncResult> {
    // Also for those whom the end of that cycle has woken.
    if (this.#cycle && this.#wasCutOff) await this.#cycle
    // A cycle that runs may have read its rows before the last of them was written.
    if (!this.#run) clearTimeout(this.#debounce)
    return this.#start()
  }

  /** Pulls the user's whole journal into the open, empty database. */
  async restoreBeforeUnlock(userId: string, accessToken: string): Promise<SyncResult> {
    if (this.hasActiveSyncWorker()) return failedSyncResult('Sync worker already active')
    return this.#hold(this.#runWorker('restore', { userId, accessToken }))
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
    this.#isWanted = true
    reportUpdate('pending', 0) // which can make sync available, and so begin the cycle
    return this.#start()
  }

  /** The user writes first, and the update waits until the next unlock. */
  continueOfflineDuringUpdate(): void {
    if (getAppState().appState !== 'APP_UPDATING') return
    this.#isWanted = false
    this.#drop()
    reportUpdate('deferred')
  }

  // ---- what the windows show

  getStatus(): SyncStatusPayload['status'] {
    if (this.#run) return 'syncing'
    if (this.#lastError) return 'error'
    return this.#wasPartial || isHeldUp(getAppState()) ? 'partial' : 'idle'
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
 * Everything can be reached, and yet sync rests: after a postponed update, or until the user signs in again. Nobody may
 * read then that all is synced.
 */
const isHeldUp = ({ appState, capabilities, availabilityReason }: AppStateSnapshot) =>
  availabilityReason === 'ok' &&
  (appState === 'APP_UNLOCKED_NEEDS_REAUTH' || (appState === 'APP_UNLOCKED' && !capabilities.canUseSync))

function reportUpdate(status: Parameters<typeof setJournalUpdateState>[0], processed?: number) {
  setJournalUpdateState(status, processed)
  recomputeAppState()
}

const MISSING_CREDENTIALS = 'Not initialized - missing credentials'

function findObstacle(mode: SyncWorkerMode, credentials: Credentials | null): string | null {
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

/** The update counts only if everything is still as it was when it began. */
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
