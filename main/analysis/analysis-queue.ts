/**
 * The way of finished entries through their analysis, oldest day first:
 *
 *     waiting ──▶ extracting ──▶ ready ──▶ linking ──▶ done
 *
 * Up to ten entries are cut into moments at once. Those that are ready then look for their threads together, batch by batch.
 * Everything is stored as soon as it is known, so an interruption costs no more than the requests that were under way.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import type { AccessToken } from '#services/ai/chat-types.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import type { DayKey } from '#shared/day-key.ts'
import { pluralize } from '#shared/pluralize.ts'
import { aiWorkCoordinator } from '../ai/work-coordinator.ts'
import { AnalysisInputChangedError } from '../db-ops/analysis-input-changed.ts'
import {
  findRunningAttempt,
  markAnalysesIdle,
  markAnalysisFailed,
  markAnalysisRunning,
} from '../db-ops/analysis-status.ts'
import { getEntryById } from '../db-ops/entries.ts'
import type { AnalysisEntry } from '../db-ops/entry-analysis.ts'
import { isReservedForOtherDevice } from '../db-ops/other-device-reservations.ts'
import { type AnalysisCheckpoint, completeWhenNothingWaits, readAnalysisCheckpoint } from '../db-ops/staged-analysis.ts'
import { getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { notifyAnalysisCompleted, notifyAnalysisSchedulingChanged } from './analysis-notices.ts'
import { type BatchEvents, resolveAnalysisBatch } from './batch.ts'
import { measureCatalog } from './catalog-room.ts'
import { extractAndSaveMoments } from './moment-extraction.ts'
import { prepareMomentsInWorker } from './moment-preparation.ts'
import { AnalysisStageError, formatHumanDuration, log, type StageName, type StageOptions } from './stages.ts'
import { Suspects } from './suspects.ts'
import { DISCOVERY_WAIT_MS, selectDiscoveryBatch } from './thread-discovery.ts'
import { refreshThreadProfiles } from './thread-profile-updates.ts'

const MAX_ENTRY_EXTRACTIONS = 10
/** An entry that the journal keeps changing under is not asked about for ever. */
const MAX_REFUSALS = 3
/** When so many entries in a row fail at one stage, the fault is not theirs. */
const MAX_FAILURES_IN_A_ROW = 3

type Phase = 'waiting' | 'extracting' | 'ready' | 'linking' | 'done'

interface QueuedEntry extends AnalysisEntry {
  phase: Phase
  hasFailed: boolean
  /** While it is ready or linking. */
  checkpoint: AnalysisCheckpoint | null
  /** Of its extraction. */
  controller: AbortController | null
  /** How often the journal had changed when an answer came, with nothing stored in between. */
  refusals: number
  startedAt: number
}

interface Surroundings {
  accessToken: AccessToken
  proxyUrl: string
  /** Whether the journal is open and the service may be asked. */
  mayRun: () => boolean
  /** The moments of an entry are written. */
  onExtracted: (entryId: string) => void
}

export class AnalysisQueue {
  readonly #surroundings: Surroundings
  #entries: QueuedEntry[] = []
  #isActive = false
  #startedAt = 0
  /** Ends all that runs when the queue is emptied. */
  #run = new AbortController()
  #isPassing = false
  #isPassWanted = false
  #batch: { controller: AbortController; ended: Promise<void> } | null = null
  #batchTimer: NodeJS.Timeout | undefined
  #profiles: Promise<void> | null = null
  /** The moments that threads have gained since their profiles were last looked at. */
  #gained = new Map<string, Set<string>>()
  readonly #failures = new Map<StageName, number>()
  readonly #suspects = new Suspects()

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
  }

  get isActive(): boolean {
    return this.#isActive
  }

  /** Extractions, and one for a batch that looks for its threads. */
  get jobCount(): number {
    return this.#entries.filter(({ controller }) => controller).length + (this.#batch ? 1 : 0)
  }

  get hasWork(): boolean {
    return this.#isActive || this.jobCount > 0 || this.#entries.some(isOpen)
  }

  phaseOf(entryId: string): Phase | null {
    return this.#find(entryId)?.phase ?? null
  }

  /** Counted from the first entry that is not done. */
  positionOf(entryId: string): number {
    const place = this.#entries.findIndex((entry) => entry.entryId === entryId && isOpen(entry))
    return place < 0 ? 0 : place - this.#entries.findIndex(isOpen)
  }

  /** Begins with these entries, in the order of their days. */
  begin(entries: AnalysisEntry[]): void {
    // First, since becoming active already begins the work.
    this.#entries = entries.map(toQueued)
    this.#startedAt = Date.now()
    this.#failures.clear()
    log.info(`Analyzing ${entries.length} ${pluralize(entries.length, 'entry', 'entries')}`)
    this.#setActive(true)
    notifyAnalysisSchedulingChanged()
    this.advance()
  }

  /** Answers whether the entry was not here before. Nothing begins yet. */
  add(entry: AnalysisEntry): boolean {
    const known = this.#find(entry.entryId)
    if (known && isOpen(known)) return false
    this.#entries = this.#entries.filter((other) => other !== known)
    const later = this.#entries.findIndex(({ entryDate }) => entryDate > entry.entryDate)
    this.#entries.splice(later < 0 ? this.#entries.length : later, 0, toQueued(entry))
    return true
  }

  /** For an entry that was reopened or deleted. What is still asked about it is given up. */
  remove(entryId: string): { wasQueued: boolean; wasLinking: boolean } {
    this.#suspects.acquit(entryId)
    const entry = this.#find(entryId)
    if (!entry) return { wasQueued: false, wasLinking: false }
    this.#entries = this.#entries.filter((other) => other !== entry)
    const wasLinking = entry.phase === 'linking'
    entry.controller?.abort()
    if (wasLinking) this.#batch?.controller.abort()
    if (this.#isActive && !this.#entries.some(isOpen) && this.jobCount === 0) {
      this.#setActive(false)
      notifyAnalysisCompleted()
    } else this.advance()
    return { wasQueued: isOpen(entry), wasLinking }
  }

  /** Whatever is under way waits again, and can go on where it stopped. */
  pause(): void {
    this.#setActive(false)
    if (analysisRequestPolicy.blocked) {
      const underWay = this.#entries.filter(({ phase }) => phase === 'extracting' || phase === 'linking')
      this.#suspects.serviceFailedAt(underWay.map(({ entryId }) => entryId))
    }
    const open = this.#entries.filter(isOpen).map(({ entryId }) => entryId)
    this.clear()
    try {
      if (open.length > 0) markAnalysesIdle(open)
    } catch (error) {
      log.warn('Could not persist interrupted analysis state', getAiErrorDiagnostics(error))
    }
  }

  /** For an entry that stands as failed and is tried again. */
  expectFailure(entryId: string): void {
    this.#suspects.expectFailure(entryId)
  }

  /** Writes nothing: what was under way is found again at the next start. */
  async stop(): Promise<void> {
    const ending = this.#batch?.ended
    this.clear()
    this.#setActive(false)
    await ending
  }

  clear(): void {
    const run = this.#run
    this.#run = new AbortController()
    const controllers = [run, this.#batch?.controller, ...this.#entries.map(({ controller }) => controller)]
    this.#entries = []
    clearTimeout(this.#batchTimer)
    this.#gained.clear()
    this.#batch = null
    this.#profiles = null
    for (const controller of controllers) controller?.abort(new Error('Analysis interrupted'))
    notifyAnalysisSchedulingChanged()
  }

  #setActive(isActive: boolean) {
    this.#isActive = isActive
    aiWorkCoordinator.setAnalysisDemand(isActive)
    if (!isActive) aiWorkCoordinator.releaseAnalysis()
  }

  /** Begins everything that can be begun now. Never waits; what is asked for meanwhile follows at once. */
  advance(): void {
    if (!this.#isActive) return
    this.#isPassWanted = true
    if (this.#isPassing) return
    this.#isPassing = true
    try {
      while (this.#isPassWanted && this.#isActive) {
        this.#isPassWanted = false
        this.#pass()
      }
    } finally {
      this.#isPassing = false
    }
  }

  #pass() {
    if (!this.#surroundings.mayRun()) return this.#setActive(false)
    if (!aiWorkCoordinator.tryAcquireAnalysis()) return // the end of the chapter asks for the next pass
    if (!this.#entries.some(isOpen) && this.jobCount === 0) return this.#complete()
    const next = this.#suspects.next(this.#entries.filter(isOpen))
    for (const entry of next.filter(({ phase }) => phase === 'waiting')) {
      if (this.#extractionCount >= MAX_ENTRY_EXTRACTIONS || !this.#isActive) break
      void this.#extract(entry)
    }
    this.#beginBatch()
  }

  get #extractionCount(): number {
    return this.#entries.filter(({ phase }) => phase === 'extracting').length
  }

  #complete() {
    const failed = this.#entries.filter(({ hasFailed }) => hasFailed).length
    const succeeded = this.#entries.length - failed
    const duration = formatHumanDuration(Date.now() - this.#startedAt)
    log.info(`Analysis complete · ${succeeded} succeeded · ${failed} failed · ${duration}`)
    this.#setActive(false)
    notifyAnalysisSchedulingChanged()
    notifyAnalysisCompleted()
  }

  /** Never rejects. */
  async #extract(entry: QueuedEntry): Promise<void> {
    const controller = new AbortController()
    entry.phase = 'extracting'
    entry.controller = controller
    entry.startedAt = Date.now()
    notifyAnalysisSchedulingChanged()
    try {
      await nextTurn() // many entries may only need to be taken up again
      controller.signal.throwIfAborted()
      await measureCatalog()
      controller.signal.throwIfAborted()
      if (isReservedForOtherDevice(entry.entryId) || completeWhenNothingWaits(entry.entryId)) return this.#done(entry)
      markAnalysisRunning(entry.entryId)
      const checkpoint = readAnalysisCheckpoint(entry.entryId) ?? (await this.#askForMoments(entry, controller.signal))
      controller.signal.throwIfAborted()
      if (checkpoint) this.#ready(entry, checkpoint)
      else this.#done(entry)
    } catch (error) {
      if (!controller.signal.aborted && this.#entries.includes(entry)) this.#stopped(entry, error)
    } finally {
      entry.controller = null
      notifyAnalysisSchedulingChanged()
      this.advance()
    }
  }

  /** Null when the entry has no moments, or was reopened, deleted or analysed elsewhere. */
  async #askForMoments({ entryId }: QueuedEntry, signal: AbortSignal): Promise<AnalysisCheckpoint | null> {
    const attemptId = findRunningAttempt(entryId)
    const stored = getEntryById(entryId)
    if (!attemptId || !stored?.content) return null
    const entry = { entryId, entryDate: stored.entry_date, content: stored.content, attemptId }
    const { checkpoint } = await this.#ask(
      signal,
      (options) => extractAndSaveMoments(entry, options, prepareMomentsInWorker),
      this.#suspects.failsAlone(entryId),
    )
    this.#failures.delete('Extract moments')
    return checkpoint
  }

  /** A pause of all background work ends what is asked. */
  #ask<Result>(
    signal: AbortSignal,
    ask: (options: StageOptions) => Promise<Result>,
    failsAlone = false,
  ): Promise<Result> {
    const { accessToken, proxyUrl } = this.#surroundings
    return analysisRequestPolicy.run(signal, (scoped) => ask({ accessToken, proxyUrl, signal: scoped }), { failsAlone })
  }

  #ready(entry: QueuedEntry, checkpoint: AnalysisCheckpoint) {
    entry.phase = 'ready'
    entry.checkpoint = checkpoint
    this.#surroundings.onExtracted(entry.entryId)
  }

  #done(entry: QueuedEntry) {
    entry.phase = 'done'
    this.#suspects.acquit(entry.entryId)
    const count = entry.checkpoint?.moments.length ?? 0
    const moments = `${count} ${pluralize(count, 'moment', 'moments')}`
    const duration = formatHumanDuration(Date.now() - entry.startedAt)
    log.info(`Entry ${this.#label(entry)} complete · ${moments} · ${duration}`)
    entry.checkpoint = null // years of days would fill the memory
  }

  #label = (entry: QueuedEntry) => `${this.#entries.indexOf(entry) + 1}/${this.#entries.length}`

  /** Only this entry ends here. Trouble with the service has ended everything before, by pausing all background work. */
  #stopped(entry: QueuedEntry, error: unknown) {
    if (error instanceof AnalysisInputChangedError && ++entry.refusals < MAX_REFUSALS) return this.#lookAgain(entry)
    const stage = error instanceof AnalysisStageError ? error.stage : 'Extract moments'
    entry.phase = 'done'
    entry.hasFailed = true
    const wasExpected = this.#suspects.failed(entry.entryId)
    log.error(`Entry ${this.#label(entry)} failed during ${stage}; it can be retried`, getAiErrorDiagnostics(error))
    markAnalysisFailed(entry.entryId, stage)
    if (wasExpected || error instanceof AnalysisInputChangedError) return
    const failures = (this.#failures.get(stage) ?? 0) + 1
    this.#failures.set(stage, failures)
    if (failures >= MAX_FAILURES_IN_A_ROW) analysisRequestPolicy.pause('service_unavailable')
  }

  /** As it is now in the journal, and no more when it was reopened or deleted. */
  #lookAgain(entry: QueuedEntry) {
    if (!getEntryById(entry.entryId)?.is_finished) this.#entries = this.#entries.filter((other) => other !== entry)
    entry.phase = 'waiting'
  }

  #beginBatch() {
    clearTimeout(this.#batchTimer)
    if (this.#batch) return
    const ready = this.#entries.flatMap(({ phase, checkpoint }) =>
      phase === 'ready' && checkpoint ? [checkpoint] : [],
    )
    if (ready.length === 0) return
    const batch = selectDiscoveryBatch(ready, getAnalysisThreadContext(), this.#extractionCount > 0)
    if (batch.length > 0) {
      const controller = new AbortController()
      this.#batch = { controller, ended: this.#link(batch, controller) }
      return
    }
    const due = Math.min(...ready.map(({ readyAt }) => readyAt)) + DISCOVERY_WAIT_MS
    this.#batchTimer = setTimeout(() => this.advance(), Math.max(0, due - Date.now()))
  }

  /** Never rejects. */
  async #link(batch: AnalysisCheckpoint[], controller: AbortController): Promise<void> {
    const run = this.#run.signal
    const entryIds = new Set(batch.map(({ entryId }) => entryId))
    for (const entry of this.#entries) if (entryIds.has(entry.entryId)) entry.phase = 'linking'
    const failsAlone = batch.every(({ entryId }) => this.#suspects.failsAlone(entryId))
    try {
      const ask = (options: StageOptions) => resolveAnalysisBatch(batch, options, this.#batchEvents)
      await this.#ask(controller.signal, ask, failsAlone)
    } catch (error) {
      // A reopened day, or a pause that has emptied the queue.
      const isExpected = run.aborted || controller.signal.aborted
      if (!isExpected) log.warn('Analysis batch ended early', getAiErrorDiagnostics(error))
    }
    if (run.aborted) return
    for (const entry of this.#entries) if (entry.phase === 'linking') this.#settle(entry)
    this.#batch = null
    this.refreshProfiles()
    notifyAnalysisSchedulingChanged()
    this.advance()
  }

  readonly #batchEvents: BatchEvents = {
    onStored: (entryIds, { momentIdsByThread }) => {
      for (const entry of this.#entries) if (entryIds.includes(entry.entryId)) entry.refusals = 0
      for (const [threadId, momentIds] of momentIdsByThread) {
        this.#gained.set(threadId, new Set([...momentIds, ...(this.#gained.get(threadId) ?? [])]))
      }
    },
    onLinked: () => {
      this.#failures.delete('Link threads')
      this.#suspects.serviceAnswered()
    },
    onStopped: (entryId, error) => {
      const entry = this.#find(entryId)
      if (entry) this.#stopped(entry, error)
    },
  }

  /** Its other moments go into a later batch. */
  #settle(entry: QueuedEntry) {
    const checkpoint = readAnalysisCheckpoint(entry.entryId)
    if (checkpoint) Object.assign(entry, { phase: 'ready', checkpoint })
    else if (findRunningAttempt(entry.entryId)) this.#lookAgain(entry)
    else this.#done(entry)
  }

  /** Beside everything else: no entry waits for the profiles of its threads. */
  refreshProfiles(): void {
    if (this.#profiles || !this.#surroundings.mayRun()) return
    const run = this.#run.signal
    const gained = this.#gained
    this.#gained = new Map()
    const refresh = this.#ask(run, async (options) => {
      const { count, outdated } = await refreshThreadProfiles(gained, options)
      if (outdated.length > 0) await refreshThreadProfiles(new Map(outdated.map((id) => [id, new Set()])), options)
      return count
    })
    this.#profiles = refresh
      .catch((error) => {
        if (!run.aborted) log.warn('Thread summary refresh paused', getAiErrorDiagnostics(error))
        return 0
      })
      .then((count) => {
        if (run.aborted) return
        this.#profiles = null
        if (this.#gained.size > 0) this.refreshProfiles()
        else if (count > 0) notifyAnalysisCompleted()
      })
  }

  #find(entryId: string): QueuedEntry | undefined {
    return this.#entries.find((entry) => entry.entryId === entryId)
  }
}

const isOpen = ({ phase }: QueuedEntry) => phase !== 'done'

const toQueued = ({ entryId, entryDate }: { entryId: string; entryDate: DayKey }): QueuedEntry => ({
  entryId,
  entryDate,
  phase: 'waiting',
  hasFailed: false,
  checkpoint: null,
  controller: null,
  refusals: 0,
  startedAt: 0,
})
