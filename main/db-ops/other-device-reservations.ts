/**
 * Keeps two devices from doing the same work. A day that another device analyses is reserved for that device, and so
 * are its new threads. Without this, two open laptops would both analyse the day, and each moment would be stored
 * twice. A reservation ends after an hour, because the other device may never finish the work.
 */

import { getDatabase } from '../db/connection.ts'

const RESERVATION_S = 3600
/**
 * If the user has finished a day on another device, that device analyses the day. This device waits for this number of
 * seconds before it analyses the day itself, because the results only arrive with a later sync. Sync can take a while,
 * because it waits until the user stops writing.
 */
const FINISHED_DAY_RESERVATION_S = 300

/**
 * SQL subquery for the ids of entries and threads that are reserved for other devices. Statements that choose work for
 * this device leave them out.
 */
export const RESERVED_FOR_OTHER_DEVICES = '(select id from left_to_others where until > unixepoch())'

/** Reserves an entry or a thread for another device. Sync calls this when that device has begun to work on it. */
export function reserveForOtherDevice(id: string): void {
  getDatabase().prepare(`insert or replace into left_to_others values (?, unixepoch() + ${RESERVATION_S})`).run(id)
}

/**
 * If a pulled day is finished and has no analysis yet, its analysis is left to another device for some minutes. If the
 * day has an analysis, this function does nothing: sync then decides by the status of that analysis.
 */
export function reserveFinishedDayForOtherDevice(entryId: string): void {
  getDatabase()
    .prepare(`
      insert or replace into left_to_others select id, unixepoch() + ${FINISHED_DAY_RESERVATION_S} from entries
      where id = ? and is_finished and deleted_at is null
        and not exists (select 1 from entry_analysis where entry_id = entries.id and deleted_at is null)`)
    .run(entryId)
}

/**
 * Removes the reservations of entries or threads, so that this device can work on them. For example, a day that the
 * user finishes on this device is analysed by this device.
 */
export function clearReservations(ids: string[]): void {
  getDatabase()
    .prepare('delete from left_to_others where id in (select value from json_each(?))')
    .run(JSON.stringify(ids))
}

export function isReservedForOtherDevice(id: string): boolean {
  return getDatabase().prepare(`select 1 where ? in ${RESERVED_FOR_OTHER_DEVICES}`).get(id) !== undefined
}

/** Returns whether a day or thread was reserved for another device, even if that reservation has expired. */
export function wasReservedForOtherDevice(id: string): boolean {
  return getDatabase().prepare('select 1 from left_to_others where id = ?').get(id) !== undefined
}
