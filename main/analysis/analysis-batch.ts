/**
 * Links the moments of several entries to threads, which are recurring subjects such as a person or a hobby. First, a
 * model looks for new threads in all entries together. Then the moments of each entry are linked to existing threads.
 * If linking one entry fails, the others continue.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { AnalysisInputChangedError } from '../db-ops/analysis-input-changed.ts'
import type { AnalysisCheckpoint, StagedRelationsResult } from '../db-ops/staged-analysis.ts'
import { getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { AnalysisStageError, type StageName, type StageOptions } from './stages.ts'
import { discover } from './thread-discovery.ts'
import { linkEntryToThreads } from './thread-linking.ts'

export interface BatchEvents {
  /** Called when links between these entries and threads were stored. */
  onStored(entryIds: string[], result: StagedRelationsResult): void
  /** Called when all of the entry's moments in this batch have their threads. */
  onLinked(entryId: string): void
  /** Called when an entry has failed, or when it was changed in the meantime (`AnalysisInputChangedError`). */
  onFailed(entryId: string, error: unknown): void
}

/** Rejects only if `options.signal` is aborted. All other errors are passed to `events.onFailed`. */
export async function resolveAnalysisBatch(
  entries: AnalysisCheckpoint[],
  options: StageOptions,
  events: BatchEvents,
): Promise<void> {
  const failedIds = await findAndSaveNewThreads(entries, options, events)
  for (const entry of entries) {
    options.signal.throwIfAborted()
    if (failedIds.includes(entry.entryId)) continue
    try {
      await linkEntryToThreads(entry, options, (result) => events.onStored([entry.entryId], result))
      events.onLinked(entry.entryId)
    } catch (error) {
      options.signal.throwIfAborted()
      events.onFailed(entry.entryId, toStageError('Link threads', error))
    }
  }
}

/**
 * Looks for new threads in all moments that haven't been searched yet, and stores the threads. Returns the ids of the
 * entries whose search has failed.
 */
async function findAndSaveNewThreads(
  entries: AnalysisCheckpoint[],
  options: StageOptions,
  events: BatchEvents,
): Promise<string[]> {
  const entriesToDiscover = entries.map(withoutDiscoveredMoments).filter(({ moments }) => moments.length > 0)
  if (entriesToDiscover.length === 0) return []
  const entryIds = entriesToDiscover.map(({ entryId }) => entryId)
  await nextTurn() // let the event loop run, because the caller may have just stored other results
  options.signal.throwIfAborted()
  try {
    const result = await discover(entriesToDiscover, getAnalysisThreadContext(), options)
    events.onStored(entryIds, result)
    return []
  } catch (error) {
    options.signal.throwIfAborted()
    for (const entryId of entryIds) events.onFailed(entryId, toStageError('Find threads', error))
    return entryIds
  }
}

function withoutDiscoveredMoments(entry: AnalysisCheckpoint): AnalysisCheckpoint {
  return { ...entry, moments: entry.moments.filter(({ discovery_status }) => discovery_status !== 'done') }
}

/** Adds the stage to an error. `AnalysisInputChangedError` stays as it is, because it isn't a failure of the stage. */
function toStageError(stage: StageName, error: unknown): unknown {
  return error instanceof AnalysisInputChangedError ? error : new AnalysisStageError(stage, error)
}
