/**
 * Each write adds a segment to a full-text index, and these have to be merged. SQLite would do that when there are many, in
 * the middle of whatever is written just then, and the window would wait for it. So it is done here, in small steps.
 */

import { FULL_TEXT_INDEXES } from '#db/migrations/speed-indexes.ts'
import { db, isDatabaseOpen } from '../db/connection.ts'
import { onDatabaseChanged } from './change-notices.ts'

/** Between two steps, for all else that waits. */
const PAUSE_MS = 20
/** Smaller steps can't keep up, and a step grows with the number of segments. */
const PAGES_AT_ONCE = 64

let timer: NodeJS.Timeout | undefined

/** From now on, after each change. Answers how to end it. */
export function keepFullTextMerged(): () => void {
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
    if (isDatabaseOpen() && mergeSomeSegments()) schedule()
  }, PAUSE_MS).unref()
}

/** Answers whether there may be more to merge. */
export function mergeSomeSegments(): boolean {
  const countChanges = db().prepare<[], number>('select total_changes()').pluck()
  const before = countChanges.get() as number
  for (const index of FULL_TEXT_INDEXES) {
    db().prepare(`insert into ${index} (${index}, rank) values ('merge', ?)`).run(PAGES_AT_ONCE)
  }
  // The statements themselves count as a change each.
  return (countChanges.get() as number) - before > FULL_TEXT_INDEXES.length
}
