/**
 * The second half of an entry's analysis. Its moments are written and wait for their threads: first for new ones, which are
 * looked for in several entries together, then for those that exist. Each answer is stored at once, so that whatever ends
 * the program, nothing is asked for twice.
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
import { completeAnalysis, findRunningAttempt } from './analysis-status.ts'
import { applyHistoricalRelations, createThreadInTransaction, type RelationsAdded } from './analysis-threads.ts'
import { nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './staleness.ts'

export type StagedMoment = Pick<MomentRow, 'id' | 'name' | 'summary' | 'discovery_status' | 'linking_status'> & {
  /** The moment's Markdown. */
  description: string | null
}

/** Where an entry's analysis goes on. */
export interface AnalysisCheckpoint {
  entryId: string
  attemptId: string
  date: DayKey
  /** Milliseconds since the Unix epoch; 0 when only the moments told that something waits. */
  readyAt: number
  /** Of the entry's text and day. */
  revision: string
  content: string
  discoveryDone: boolean
  moments: StagedMoment[]
}

function analysisEntryRevision(entryDate: DayKey, content: string): string {
  const text = JSON.stringify([entryDate, content])
  return `sha256:${createHash('sha256').update(text).digest('hex')}`
}

/** Runs inside the transaction that wrote the moments. */
export function writeCheckpoint(entryId: string, attempt: AnalysisAttempt, momentIds: string[]): void {
  const { attemptId, entryDate, content } = attempt
  getDatabase()
    .prepare(`
      insert or replace into analysis_checkpoints (entry_id, attempt_id, entry_revision, moment_ids, ready_at, discovery_done)
      values (?, ?, ?, ?, ?, 0)`)
    .run(entryId, attemptId, analysisEntryRevision(entryDate, content), JSON.stringify(momentIds), Date.now())
}

interface Attempt {
  attemptId: string
  entry_date: DayKey
  content: string | null
  updated_at: string
}

/** Null when no moment of the entry as it is now waits for its threads. */
export function readAnalysisCheckpoint(entryId: string): AnalysisCheckpoint | null {
  const staged = readStagedAnalysis(entryId)
  return staged?.moments.some(isWaiting) ? staged : null
}

/** Answers whether the analysis is done because the user has deleted every moment that still waited. */
export function completeWhenNothingWaits(entryId: string): boolean {
  const staged = readStagedAnalysis(entryId)
  if (!staged || staged.moments.some(isWaiting)) return false
  getDatabase().transaction(() => completeAnalysis(entryId, nextWriteTime()))()
  notifyLocalWrite('staged analysis')
  return true
}

function readStagedAnalysis(entryId: string): AnalysisCheckpoint | null {
  const checkpoint = getDatabase()
    .prepare<[string], AnalysisCheckpointRow>('select * from analysis_checkpoints where entry_id = ?')
    .get(entryId)
  const attempt = getDatabase()
    .prepare<[string], Attempt>(`
      select entry_analysis.id as attemptId, entry_date, content, entries.updated_at from entry_analysis
      join entries on entries.id = entry_id
      where entry_id = ? and entry_analysis.deleted_at is null and status <> 'done'
        and entries.deleted_at is null and is_finished`)
    .get(entryId)
  if (!attempt || attempt.content === null) return null
  const { attemptId, entry_date: date, content } = attempt
  const revision = analysisEntryRevision(date, content)
  const moments = checkpoint ? readListedMoments(checkpoint, attempt, revision) : readWaitingMoments(entryId)
  if (!moments) return null
  const discoveryDone = moments.every(({ discovery_status }) => discovery_status === 'done')
  const readyAt = checkpoint?.ready_at ?? 0
  return { entryId, attemptId, date, readyAt, revision, content, discoveryDone, moments }
}

const STAGED_MOMENT = 'id, name, summary, content as description, discovery_status, linking_status'

function readListedMoments(checkpoint: AnalysisCheckpointRow, attempt: Attempt, revision: string) {
  if (checkpoint.attempt_id !== attempt.attemptId) return null
  // Older versions wrote the time of the entry instead of its revision.
  const isOlder = checkpoint.entry_revision === attempt.updated_at
  if (checkpoint.entry_revision !== revision && !isOlder) return null
  const read = getDatabase().prepare<[string, string], StagedMoment>(`
    select ${STAGED_MOMENT} from moments where id = ? and entry_id = ? and deleted_at is null`)
  const ids: string[] = JSON.parse(checkpoint.moment_ids)
  const moments = ids.flatMap((id) => read.get(id, checkpoint.entry_id) ?? []) // the user may have deleted some
  if (isOlder) {
    getDatabase()
      .prepare('update analysis_checkpoints set entry_revision = ? where entry_id = ?')
      .run(revision, checkpoint.entry_id)
  }
  return moments
}

/** Another device may have extracted them. */
function readWaitingMoments(entryId: string): StagedMoment[] | null {
  const moments = getDatabase()
    .prepare<[string], StagedMoment>(`
      select ${STAGED_MOMENT} from moments where entry_id = ? and deleted_at is null order by id`)
    .all(entryId)
  return moments.some(isWaiting) ? moments : null
}

export const isWaiting = ({ discovery_status, linking_status }: StagedMoment) =>
  discovery_status !== 'done' || linking_status !== 'done'

export interface StagedRelations {
  /** Each with only those moments that are settled now. */
  entries: AnalysisCheckpoint[]
  /** Without new threads, `threadRef` is the id of one that exists. */
  links: HistoricalRelation[]
  /** Given, even if there are none, when new threads were looked for. */
  newThreads?: NewThread[]
  /** Asked again inside the transaction. */
  inputsAreCurrent?: () => boolean
}

export type StagedResult = Pick<RelationsAdded, 'momentIdsByThread'>

/** An entry without any waiting moment is analysed completely with this. */
export function saveStagedRelations({ entries, links, newThreads, inputsAreCurrent }: StagedRelations): StagedResult {
  const now = nextWriteTime()
  const stage = newThreads ? 'discovery_status' : 'linking_status'
  const { staleMonths, momentIdsByThread } = getDatabase()
    .transaction(() => {
      for (const entry of entries) requireCurrent(entry, stage)
      if (inputsAreCurrent && !inputsAreCurrent()) {
        throw new AnalysisInputChangedError('Thread or evidence changed during analysis')
      }
      const threadIdByRef = newThreads ? createThreads(newThreads, now) : findThreads(links)
      const affectedDates = new Set(entries.map(({ date }) => date))
      const allowedRefs = new Set(threadIdByRef.keys())
      const added = applyHistoricalRelations(links, { allowedRefs, threadIdByRef, affectedDates }, now)
      for (const { entryId, moments } of entries) {
        for (const { id } of moments) updateRow('moments', id, { [stage]: 'done' }, now)
        if (!readWaitingMoments(entryId)) completeAnalysis(entryId, now)
      }
      return { ...added, staleMonths: markSynthesesStaleForEntryDatesInTransaction([...affectedDates], now) }
    })
    .immediate()
  notifyLocalWrite('staged analysis', staleMonths)
  return { momentIdsByThread }
}

/** Links to threads come and go in a text without changing what it says. */
function requireCurrent(entry: AnalysisCheckpoint, stage: 'discovery_status' | 'linking_status') {
  const current = readAnalysisCheckpoint(entry.entryId)
  const isSame =
    current?.attemptId === entry.attemptId &&
    current.revision === entry.revision &&
    findRunningAttempt(entry.entryId) === entry.attemptId &&
    entry.moments.every((moment) => {
      const now = current.moments.find(({ id }) => id === moment.id)
      return (
        now?.name === moment.name &&
        now.summary === moment.summary &&
        now.discovery_status === moment.discovery_status &&
        now.linking_status === moment.linking_status &&
        isSameMomentText(now.description, moment.description)
      )
    })
  if (!isSame) throw new AnalysisInputChangedError('Analysis checkpoint changed before relations could be saved')
  if (stage === 'linking_status' && entry.moments.some(({ discovery_status }) => discovery_status !== 'done')) {
    throw new Error('Discovery has not completed')
  }
}

function createThreads(newThreads: NewThread[], now: string): Map<string, string> {
  return new Map(newThreads.map((thread) => [thread.ref, createThreadInTransaction(thread, now)]))
}

function findThreads(links: HistoricalRelation[]): Map<string, string> {
  const isLive = getDatabase().prepare('select 1 from threads where id = ? and deleted_at is null')
  return new Map(
    links.map(({ threadRef }) => {
      if (!isLive.get(threadRef)) throw new AnalysisInputChangedError('Matched thread is no longer active')
      return [threadRef, threadRef]
    }),
  )
}
