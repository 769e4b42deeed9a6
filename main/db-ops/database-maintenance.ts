/**
 * Each write adds a segment to a full-text index, and pages to SQLite's log. The segments have to be merged, and the log has
 * to be copied into the file. SQLite would do both when there is much of it, in the middle of whatever is written just then,
 * and the window would wait for it. So it is done here, in small steps.
 */

import { FULL_TEXT_INDEXES } from '#db/migrations/speed-indexes.ts'
import { getDatabase, isDatabaseOpen } from '../db/connection.ts'
import { onDatabaseChanged } from './change-notices.ts'

/** Between two steps, for all else that waits. */
const PAUSE_MS = 20
/** Takes some 10 ms. */
const PAGES_AT_ONCE = 32
/** Reopening a day writes two hundred pages, and SQLite copies the log at three hundred. */
const LONG_LOG = 100

let timer: NodeJS.Timeout | undefined

/** From now on, after each change. Answers how to end it. */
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
    if (mergeSomeSegments()) schedule()
    else checkpointLongLog()
  }, PAUSE_MS).unref()
}

/** Of one index at a time. Answers whether there may be more to merge. */
export function mergeSomeSegments(): boolean {
  const countChanges = getDatabase().prepare<[], number>('select total_changes()').pluck()
  return FULL_TEXT_INDEXES.some((index) => {
    const before = countChanges.get() as number
    getDatabase().prepare(`insert into ${index} (${index}, rank) values ('merge', ?)`).run(PAGES_AT_ONCE)
    return (countChanges.get() as number) - before > 1 // the statement itself counts as a change
  })
}

export function checkpointLongLog(): void {
  const [state] = getDatabase().pragma('wal_checkpoint(noop)') as { log: number; checkpointed: number }[]
  if (state && state.log - state.checkpointed > LONG_LOG) getDatabase().pragma('wal_checkpoint(passive)')
}
