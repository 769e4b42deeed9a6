/**
 * A day that another device analyses is left to it, with all that follows: otherwise two open laptops would both do it, and
 * each moment would stand twice. What the other has not done in an hour, it may never do.
 */

import { getDatabase } from '../db/connection.ts'

const PATIENCE_S = 3600
/** Whoever finishes a day analyses it too, but may say so only in a later cycle, which waits while somebody writes. */
const PATIENCE_WITH_FINISHED_DAY_S = 300

/** For statements that choose what is worked at: the ids of days and threads that are not for this device now. */
export const RESERVED_FOR_OTHER_DEVICES = '(select id from left_to_others where until > unixepoch())'

/** Steps of sync, for an entry or a thread. */
export function reserveForOtherDevice(id: string): void {
  getDatabase().prepare(`insert or replace into left_to_others values (?, unixepoch() + ${PATIENCE_S})`).run(id)
}

/** A step of sync, for a day that may have been finished elsewhere. What is known of its analysis says more. */
export function reserveFinishedDayForOtherDevice(entryId: string): void {
  getDatabase()
    .prepare(`
      insert or replace into left_to_others select id, unixepoch() + ${PATIENCE_WITH_FINISHED_DAY_S} from entries
      where id = ? and is_finished and deleted_at is null
        and not exists (select 1 from entry_analysis where entry_id = entries.id and deleted_at is null)`)
    .run(entryId)
}

/** Also for a day that is finished or reopened here: then it is this device's own. */
export function clearReservations(ids: string[]): void {
  getDatabase()
    .prepare('delete from left_to_others where id in (select value from json_each(?))')
    .run(JSON.stringify(ids))
}

export function isReservedForOtherDevice(id: string): boolean {
  return getDatabase().prepare(`select 1 where ? in ${RESERVED_FOR_OTHER_DEVICES}`).get(id) !== undefined
}

/** Also when its time is over. */
export function wasReservedForOtherDevice(id: string): boolean {
  return getDatabase().prepare('select 1 from left_to_others where id = ?').get(id) !== undefined
}
