/**
 * The second half of an entry's analysis, which links its moments to threads. A thread is a recurring subject such as a
 * person or a hobby. There are two stages:
 *
 * - Discovery finds new threads by comparing the moments of several entries.
 * - Linking then connects the moments to threads that already exist.
 *
 * The result of each AI request is stored at once. If the program ends in between, the analysis continues without
 * repeating requests.
 */

import { createHash } from 'node:crypto'
import type { AnalysisCheckpointRow } from '#db/records/journal.ts'
import type { MomentRow } from '#db/records/memory.ts'
import type { HistoricalRelation, NewThread } from '#services/analysis/prepared-materialization.ts'
import type { DayKey } from '#shared/day-key.ts'
import { isSameMomentText } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'
import { AnalysisInputChangedError } from './analysis-input-changed.ts'
import type { AnalysisAttempt } from './analysis-materialization.ts'
import { completeAnalysis, findRunningAttemptId } from './analysis-status.ts'
import { type AddedRelations, applyHistoricalRelations, createThreadInTransaction } from './analysis-threads.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './chapter-staleness.ts'
import { nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'

export type StagedMoment = Pick<MomentRow, 'id' | 'name' | 'summary' | 'discovery_status' | 'linking_status'> & {
  /** The text of the moment in Markdown. */
  description: string | null
}

/** How far the analysis of an entry has come, so that it can continue from there. */
export interface AnalysisCheckpoint {
  entryId: string
  attemptId: string
  date: DayKey
  /** When the moments were stored, in milliseconds since the Unix epoch. 0 if another device has found the moments. */
  readyAt: number
  /** A hash of the entry's text and date, which changes when the user edits the entry. */
  revision: string
  content: string
  discoveryDone: boolean
  moments: StagedMoment[]
}

function analysisEntryRevision(entryDate: DayKey, content: string): string {
  const text = JSON.stringify([entryDate, content])
  return `sha256:${createHash('sha256').update(text).digest('hex')}`
}

/** Remembers which moments have to be linked to threads. Call this inside the transaction that writes the moments. */
export function writeAnalysisCheckpoint(entryId: string, attempt: AnalysisAttempt, momentIds: string[]): void {
  const { attemptId, entryDate, content } = attempt
  getDatabase()
    .prepare(`
      insert or replace into analysis_checkpoints (entry_id, attempt_id, entry_revision, moment_ids, ready_at, discovery_done)
      values (?, ?, ?, ?, ?, 0)`)
    .run(entryId, attemptId, analysisEntryRevision(entryDate, content), JSON.stringify(momentIds), Date.now())
}

interface UnfinishedAttempt {
  attemptId: string
  entry_date: DayKey
  content: string | null
  updated_at: string
}

/**
 * Returns how far the analysis of an entry has come, or null if no moment of the entry still has to be linked to
 * threads.
 */
export function readAnalysisCheckpoint(entryId: string): AnalysisCheckpoint | null {
  const checkpoint = readStagedAnalysis(entryId)
  return checkpoint?.moments.some(isWaitingForThreads) ? checkpoint : null
}

/**
 * Completes the analysis of an entry if the user has deleted all moments that still had to be linked to threads.
 * Returns whether the analysis was completed.
 */
export function completeAnalysisIfNoMomentWaits(entryId: string): boolean {
  const checkpoint = readStagedAnalysis(entryId)
  if (!checkpoint || checkpoint.moments.some(isWaitingForThreads)) return false
  getDatabase().transaction(() => completeAnalysis(entryId, nextWriteTime()))()
  notifyLocalWrite('staged analysis')
  return true
}

function readStagedAnalysis(entryId: string): AnalysisCheckpoint | null {
  const checkpoint = getDatabase()
    .prepare<[string], AnalysisCheckpointRow>('select * from analysis_checkpoints where entry_id = ?')
    .get(entryId)
  const attempt = findUnfinishedAttempt(entryId)
  if (!attempt || attempt.content === null) return null
  const { attemptId, entry_date: date, content } = attempt
  const revision = analysisEntryRevision(date, content)
  if (checkpoint && !isCheckpointCurrent(checkpoint, attempt, revision)) return null
  if (checkpoint && checkpoint.entry_revision !== revision) replaceOldRevision(entryId, revision)

  // If another device has found the moments, there is no checkpoint on this device.
  const moments = checkpoint ? readCheckpointMoments(checkpoint) : readMomentsIfAnyWaits(entryId)
  if (!moments) return null
  const discoveryDone = moments.every(({ discovery_status }) => discovery_status === 'done')
  const readyAt = checkpoint?.ready_at ?? 0
  return { entryId, attemptId, date, readyAt, revision, content, discoveryDone, moments }
}

function findUnfinishedAttempt(entryId: string): UnfinishedAttempt | undefined {
  return getDatabase()
    .prepare<[string], UnfinishedAttempt>(`
      select entry_analysis.id as attemptId, entry_date, content, entries.updated_at from entry_analysis
      join entries on entries.id = entry_id
      where entry_id = ? and entry_analysis.deleted_at is null and status <> 'done'
        and entries.deleted_at is null and is_finished`)
    .get(entryId)
}

/** Returns whether a checkpoint belongs to this attempt and to the present text of the entry. */
function isCheckpointCurrent(checkpoint: AnalysisCheckpointRow, attempt: UnfinishedAttempt, revision: string): boolean {
  const { attempt_id, entry_revision } = checkpoint
  const hasOldFormat = entry_revision === attempt.updated_at
  return attempt_id === attempt.attemptId && (entry_revision === revision || hasOldFormat)
}

/**
 * Replaces the stored revision of an entry by a hash of its text and date. Older versions of the program stored the
 * entry's `updated_at` as the revision.
 */
function replaceOldRevision(entryId: string, revision: string): void {
  getDatabase().prepare('update analysis_checkpoints set entry_revision = ? where entry_id = ?').run(revision, entryId)
}

const STAGED_MOMENT_COLUMNS = 'id, name, summary, content as description, discovery_status, linking_status'

/** Returns the moments of a checkpoint, except those that the user has deleted. */
function readCheckpointMoments({ entry_id, moment_ids }: AnalysisCheckpointRow): StagedMoment[] {
  const selectMoment = getDatabase().prepare<[string, string], StagedMoment>(`
    select ${STAGED_MOMENT_COLUMNS} from moments where id = ? and entry_id = ? and deleted_at is null`)
  const momentIds: string[] = JSON.parse(moment_ids)
  return momentIds.flatMap((id) => selectMoment.get(id, entry_id) ?? [])
}

/** Returns the moments of an entry, or null if none of them has to be linked to threads any more. */
function readMomentsIfAnyWaits(entryId: string): StagedMoment[] | null {
  const moments = readEntryMoments(entryId)
  return moments.some(isWaitingForThreads) ? moments : null
}

function readEntryMoments(entryId: string): StagedMoment[] {
  return getDatabase()
    .prepare<[string], StagedMoment>(`
      select ${STAGED_MOMENT_COLUMNS} from moments where entry_id = ? and deleted_at is null order by id`)
    .all(entryId)
}

export const isWaitingForThreads = ({ discovery_status, linking_status }: StagedMoment) =>
  discovery_status !== 'done' || linking_status !== 'done'

export interface StagedRelations {
  /** The analysed entries. Each contains only those of its moments that the model has just looked at. */
  entries: AnalysisCheckpoint[]
  /**
   * Says which moment is linked to which thread. `threadRef` is the `ref` of one of the `newThreads`. If `newThreads`
   * is missing, `threadRef` is the id of an existing thread.
   */
  links: HistoricalRelation[]
  /**
   * The new threads that a model has found, which can be an empty list. Missing when moments are linked to existing
   * threads.
   */
  newThreads?: NewThread[]
  /** Called inside the transaction. If it returns false, nothing is stored. */
  inputsAreCurrent?: () => boolean
}

export type StagedRelationsResult = Pick<AddedRelations, 'momentIdsByThread'>

type StageColumn = 'discovery_status' | 'linking_status'

/**
 * Stores the links between moments and threads. Also completes the analysis of each entry whose moments are all linked.
 */
export function saveStagedRelations({
  entries,
  links,
  newThreads,
  inputsAreCurrent,
}: StagedRelations): StagedRelationsResult {
  const now = nextWriteTime()
  const stageColumn = newThreads ? 'discovery_status' : 'linking_status'
  const { staleMonths, momentIdsByThread } = getDatabase()
    .transaction(() => {
      for (const entry of entries) {
        requireEntryUnchanged(entry)
        if (stageColumn === 'linking_status') requireDiscoveryDone(entry)
      }
      if (inputsAreCurrent && !inputsAreCurrent()) {
        throw new AnalysisInputChangedError('Thread or evidence changed during analysis')
      }
      const threadIdByRef = newThreads ? createNewThreads(newThreads, now) : findExistingThreads(links)
      const affectedDates = new Set(entries.map(({ date }) => date))
      const allowedRefs = new Set(threadIdByRef.keys())
      const added = applyHistoricalRelations(links, { allowedRefs, threadIdByRef, affectedDates }, now)
      for (const entry of entries) completeStage(entry, stageColumn, now)
      return { ...added, staleMonths: markSynthesesStaleForEntryDatesInTransaction([...affectedDates], now) }
    })
    .immediate()
  notifyLocalWrite('staged analysis', staleMonths)
  return { momentIdsByThread }
}

/**
 * Throws if an entry or its moments have changed since they were sent to the AI. Links to threads in a moment's text
 * are ignored, because they can change while its meaning stays the same.
 */
function requireEntryUnchanged(entry: AnalysisCheckpoint): void {
  const current = readAnalysisCheckpoint(entry.entryId)
  const isUnchanged =
    current?.attemptId === entry.attemptId &&
    current.revision === entry.revision &&
    findRunningAttemptId(entry.entryId) === entry.attemptId &&
    entry.moments.every((moment) => {
      const currentMoment = current.moments.find(({ id }) => id === moment.id)
      return currentMoment !== undefined && hasSameTextAndStatuses(currentMoment, moment)
    })
  if (!isUnchanged) throw new AnalysisInputChangedError('Analysis checkpoint changed before relations could be saved')
}

function requireDiscoveryDone({ moments }: AnalysisCheckpoint): void {
  const isDiscoveryDone = moments.every(({ discovery_status }) => discovery_status === 'done')
  if (!isDiscoveryDone) throw new Error('Discovery has not completed')
}

/**
 * Marks a stage of the analysis as done for these moments. If no moment of the entry has to be linked to threads any
 * more, also marks the entry's analysis as done.
 */
function completeStage({ entryId, moments }: AnalysisCheckpoint, stageColumn: StageColumn, now: string): void {
  for (const { id } of moments) updateRow('moments', id, { [stageColumn]: 'done' }, now)
  const hasWaitingMoments = readEntryMoments(entryId).some(isWaitingForThreads)
  if (!hasWaitingMoments) completeAnalysis(entryId, now)
}

function hasSameTextAndStatuses(moment: StagedMoment, other: StagedMoment): boolean {
  return (
    moment.name === other.name &&
    moment.summary === other.summary &&
    moment.discovery_status === other.discovery_status &&
    moment.linking_status === other.linking_status &&
    isSameMomentText(moment.description, other.description)
  )
}

function createNewThreads(newThreads: NewThread[], now: string): Map<string, string> {
  const threadIdByRef = new Map<string, string>()
  for (const thread of newThreads) threadIdByRef.set(thread.ref, createThreadInTransaction(thread, now))
  return threadIdByRef
}

/**
 * Returns a map from each `threadRef` to the id of the thread. Both are the same, because these links refer to existing
 * threads by id. Throws if one of the threads has been deleted.
 */
function findExistingThreads(links: HistoricalRelation[]): Map<string, string> {
  const threadIds = links.map(({ threadRef }) => threadRef)
  const findLiveThread = getDatabase().prepare('select 1 from threads where id = ? and deleted_at is null')
  const areAllLive = threadIds.every((threadId) => findLiveThread.get(threadId) !== undefined)
  if (!areAllLive) throw new AnalysisInputChangedError('Matched thread is no longer active')
  return new Map(threadIds.map((threadId) => [threadId, threadId]))
}
