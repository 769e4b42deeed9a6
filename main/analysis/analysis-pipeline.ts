import type { AnalysisEntry } from '../db-ops/entry-analysis.ts'
import type { AnalysisCheckpoint } from '../db-ops/staged-analysis.ts'

/**
 * The phases of an entry's analysis, in this order:
 *
 * - "waiting": The analysis hasn't started.
 * - "extracting": A model divides the entry into moments.
 * - "ready": The moments are stored, and wait for their threads.
 * - "linking": The moments are linked to threads, together with those of other entries.
 * - "done": The analysis is complete or has failed.
 */
export type AnalysisPhase = 'waiting' | 'extracting' | 'ready' | 'linking' | 'done'

export interface AnalysisPipelineEntry extends AnalysisEntry {
  phase: AnalysisPhase
  hasFailed: boolean
  /** The moments that still need threads. Only set in the phases "ready" and "linking". */
  checkpoint: AnalysisCheckpoint | null
  /** Aborts the extraction. Only set while it is running. */
  controller: AbortController | null
  /** How often a result couldn't be stored because the journal had changed. Each stored result resets it to 0. */
  inputChanges: number
  /** When the extraction started, in milliseconds since the Unix epoch. */
  startedAt: number
}

/** The entries of an analysis run, sorted by day. Entries that are done stay in the list until the run ends. */
export class AnalysisPipeline {
  #entries: AnalysisPipelineEntry[]

  /** The entries must be sorted by day. */
  constructor(entries: AnalysisEntry[] = []) {
    this.#entries = entries.map(createPipelineEntry)
  }

  get entries(): readonly AnalysisPipelineEntry[] {
    return this.#entries
  }

  get pendingEntries(): AnalysisPipelineEntry[] {
    return this.#entries.filter(isPending)
  }

  getEntriesInPhase(...phases: AnalysisPhase[]): AnalysisPipelineEntry[] {
    return this.#entries.filter(({ phase }) => phases.includes(phase))
  }

  find(entryId: string): AnalysisPipelineEntry | undefined {
    return this.#entries.find((entry) => entry.entryId === entryId)
  }

  /** Returns false if the entry is already waiting or being analysed. */
  add(newEntry: AnalysisEntry): boolean {
    const existing = this.find(newEntry.entryId)
    if (existing && isPending(existing)) return false
    if (existing) this.remove(existing)
    const laterIndex = this.#entries.findIndex(({ entryDate }) => entryDate > newEntry.entryDate)
    const index = laterIndex === -1 ? this.#entries.length : laterIndex
    this.#entries.splice(index, 0, createPipelineEntry(newEntry))
    return true
  }

  remove(removedEntry: AnalysisPipelineEntry): void {
    this.#entries = this.#entries.filter((entry) => entry !== removedEntry)
  }

  /** Returns the entry's position in the queue. The first entry that isn't done has the position 0. */
  getQueuePosition(entryId: string): number {
    const index = this.#entries.findIndex((entry) => entry.entryId === entryId && isPending(entry))
    return index === -1 ? 0 : index - this.#entries.findIndex(isPending)
  }
}

export const isPending = ({ phase }: AnalysisPipelineEntry) => phase !== 'done'

function createPipelineEntry({ entryId, entryDate }: AnalysisEntry): AnalysisPipelineEntry {
  return {
    entryId,
    entryDate,
    phase: 'waiting',
    hasFailed: false,
    checkpoint: null,
    controller: null,
    inputChanges: 0,
    startedAt: 0,
  }
}
