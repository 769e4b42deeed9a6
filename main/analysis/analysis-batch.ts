/**
 * Finds the threads for a batch of entries: first new ones, then existing ones. A failure at one entry doesn't stop the
 * others.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { AnalysisInputChangedError } from '../db-ops/analysis-input-changed.ts'
import type { AnalysisCheckpoint, StagedResult } from '../db-ops/staged-analysis.ts'
import { getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { AnalysisStageError, type StageOptions } from './stages.ts'
import { discover } from './thread-discovery.ts'
import { linkEntryToThreads } from './thread-linking.ts'

export interface BatchEvents {
  /** Called when threads of these entries were stored. */
  onStored(entryIds: string[], result: StagedResult): void
  /** Called when all of the entry's moments in this batch have their threads. */
  onLinked(entryId: string): void
  /** Called when an entry has failed, or when it was changed in the meantime (`AnalysisInputChangedError`). */
  onFailed(entryId: string, error: unknown): void
}

/** Rejects only when `options.signal` is aborted. All other errors are passed to `events.onFailed`. */
export async function resolveAnalysisBatch(
  entries: AnalysisCheckpoint[],
  options: StageOptions,
  events: BatchEvents,
): Promise<void> {
  const stoppedEntryIds = new Set<string>()
  const stopEntry = (entryId: string, stage: AnalysisStageError['stage'], error: unknown) => {
    stoppedEntryIds.add(entryId)
    events.onFailed(entryId, error instanceof AnalysisInputChangedError ? error : new AnalysisStageError(stage, error))
  }
  const entriesToDiscover = entries
    .map((entry) => ({ ...entry, moments: entry.moments.filter((moment) => moment.discovery_status !== 'done') }))
    .filter(({ moments }) => moments.length > 0)
  if (entriesToDiscover.length > 0) {
    const entryIds = entriesToDiscover.map(({ entryId }) => entryId)
    await nextTurn() // other synchronous work, such as storing an entry, has just been done
    options.signal.throwIfAborted()
    try {
      events.onStored(entryIds, await discover(entriesToDiscover, getAnalysisThreadContext(), options))
    } catch (error) {
      options.signal.throwIfAborted()
      for (const entryId of entryIds) stopEntry(entryId, 'Find threads', error)
    }
  }
  for (const entry of entries) {
    options.signal.throwIfAborted()
    if (stoppedEntryIds.has(entry.entryId)) continue
    try {
      await linkEntryToThreads(entry, options, (stored) => events.onStored([entry.entryId], stored))
      events.onLinked(entry.entryId)
    } catch (error) {
      options.signal.throwIfAborted()
      stopEntry(entry.entryId, 'Link threads', error)
    }
  }
}
