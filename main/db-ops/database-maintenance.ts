/**
 * Does SQLite's housekeeping in small steps between writes:
 *
 * - Each write adds a segment to a full-text index. Many segments have to be merged into a few.
 * - Each write adds pages to the write-ahead log (WAL). They have to be copied into the database file.
 *
 * SQLite would do both by itself, but in the middle of a write, and the window would have to wait for it.
 */

import { FULL_TEXT_INDEXES } from '#db/migrations/speed-indexes.ts'
import { getDatabase, isDatabaseOpen } from '../db/connection.ts'
import { onDatabaseChanged } from './change-notices.ts'

/** Milliseconds between two steps, in which other work can run. */
const PAUSE_MS = 20
/** Merging this many pages takes about 10 ms. */
const PAGES_PER_MERGE = 32
/**
 * The log is copied when it has more pages than this. Reopening a day adds 200 pages, and SQLite copies the log by
 * itself when it reaches 300.
 */
const MAX_UNCOPIED_PAGES = 100

let timer: NodeJS.Timeout | undefined

/** Starts the housekeeping, which then runs after each change in the journal. Returns a function that stops it. */
export function startDatabaseMaintenance(): () => void {
  const stopListening = onDatabaseChanged(schedule)
  return () => {
    stopListening()
    clearTimeout(timer)
    timer = undefined
  }
}

function schedule() {
  timer ??= setTimeout(() => {
    timer = undefined
    if (!isDatabaseOpen()) return
    if (mergeIndexSegments()) schedule()
    else checkpointLongLog()
  }, PAUSE_MS).unref()
}

/** Merges some segments of one index. Returns whether there may be more to merge. */
export function mergeIndexSegments(): boolean {
  const countChanges = getDatabase().prepare<[], number>('select total_changes()').pluck()
  return FULL_TEXT_INDEXES.some((index) => {
    const before = countChanges.get() as number
    getDatabase().prepare(`insert into ${index} (${index}, rank) values ('merge', ?)`).run(PAGES_PER_MERGE)
    return (countChanges.get() as number) - before > 1 // the statement itself counts as one change
  })
}

export function checkpointLongLog(): void {
  const [state] = getDatabase().pragma('wal_checkpoint(noop)') as { log: number; checkpointed: number }[]
  if (state && state.log - state.checkpointed > MAX_UNCOPIED_PAGES) getDatabase().pragma('wal_checkpoint(passive)')
}
