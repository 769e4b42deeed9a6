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

/** Milliseconds to wait before each step of the housekeeping, so that other work can run. */
const PAUSE_MS = 20
/** How many pages of a full-text index are merged in one step. This takes about 10 ms. */
const PAGES_PER_MERGE = 32
/**
 * The write-ahead log is copied into the database file when more pages than this are waiting. At 300 pages, SQLite
 * copies it by itself, and the write that reaches this limit has to wait. `MAX_UNCOPIED_PAGES` is much lower, because a
 * single write can add 200 pages, for example when a day is reopened.
 */
const MAX_UNCOPIED_PAGES = 100

let timer: NodeJS.Timeout | undefined

/** Starts the housekeeping, which then runs after each change in the journal. Returns a function that stops it. */
export function startDatabaseMaintenance(): () => void {
  const stopListening = onDatabaseChanged(scheduleMaintenance)
  return () => {
    stopListening()
    clearTimeout(timer)
    timer = undefined
  }
}

function scheduleMaintenance() {
  timer ??= setTimeout(() => {
    timer = undefined
    if (!isDatabaseOpen()) return
    if (mergeIndexSegments()) scheduleMaintenance()
    else checkpointLongWal()
  }, PAUSE_MS).unref()
}

/** Merges some segments of one full-text index. Returns false if no index has segments to merge. */
export function mergeIndexSegments(): boolean {
  const queryTotalChanges = getDatabase().prepare<[], number>('select total_changes()').pluck()
  for (const index of FULL_TEXT_INDEXES) {
    const changesBefore = Number(queryTotalChanges.get())
    getDatabase().prepare(`insert into ${index} (${index}, rank) values ('merge', ?)`).run(PAGES_PER_MERGE)
    const changes = Number(queryTotalChanges.get()) - changesBefore
    const hasMergedSegments = changes > 1 // the statement itself counts as one change
    if (hasMergedSegments) return true
  }
  return false
}

/** Copies the write-ahead log into the database file if it has become long. */
export function checkpointLongWal(): void {
  const [state] = getDatabase().pragma('wal_checkpoint(noop)') as { log: number; checkpointed: number }[]
  const uncopiedPages = state ? state.log - state.checkpointed : 0
  if (uncopiedPages > MAX_UNCOPIED_PAGES) getDatabase().pragma('wal_checkpoint(passive)')
}
