/** New threads and known ones for a batch of entries. What happens to one entry holds up no other. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { AnalysisInputChangedError } from '../db-ops/analysis-input-changed.ts'
import type { AnalysisCheckpoint, StagedResult } from '../db-ops/staged-analysis.ts'
import { getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { AnalysisStageError, type StageOptions } from './stages.ts'
import { discover } from './thread-discovery.ts'
import { linkEntry } from './thread-linking.ts'

export interface BatchEvents {
  /** Something of these entries is stored. */
  onStored(entryIds: string[], result: StagedResult): void
  /** All moments of the entry that belong to this batch have their threads. */
  onLinked(entryId: string): void
  /** The journal had changed, or something went wrong with this entry. */
  onStopped(entryId: string, error: unknown): void
}

/** Fails only when it is aborted. */
export async function resolveAnalysisBatch(
  entries: AnalysisCheckpoint[],
  options: StageOptions,
  events: BatchEvents,
): Promise<void> {
  const stopped = new Set<string>()
  const stop = (entryId: string, stage: AnalysisStageError['stage'], error: unknown) => {
    stopped.add(entryId)
    events.onStopped(entryId, error instanceof AnalysisInputChangedError ? error : new AnalysisStageError(stage, error))
  }
  const undiscovered = entries
    .map((entry) => ({ ...entry, moments: entry.moments.filter((moment) => moment.discovery_status !== 'done') }))
    .filter(({ moments }) => moments.length > 0)
  if (undiscovered.length > 0) {
    const entryIds = undiscovered.map(({ entryId }) => entryId)
    await nextTurn() // whoever begins a batch has just ended another, or stored an entry
    options.signal.throwIfAborted()
    try {
      events.onStored(entryIds, await discover(undiscovered, getAnalysisThreadContext(), options))
    } catch (error) {
      options.signal.throwIfAborted()
      for (const entryId of entryIds) stop(entryId, 'Find threads', error)
    }
  }
  for (const entry of entries) {
    options.signal.throwIfAborted()
    if (stopped.has(entry.entryId)) continue
    try {
      await linkEntry(entry, options, (stored) => events.onStored([entry.entryId], stored))
      events.onLinked(entry.entryId)
    } catch (error) {
      options.signal.throwIfAborted()
      stop(entry.entryId, 'Link threads', error)
    }
  }
}
