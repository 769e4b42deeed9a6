/** The items that the user has pinned to the sidebar, in the user's order. */

import { createLogger } from '#services/logging/logger.ts'
import type { PinnedListItem, PinnedStatus, PinTarget } from '#shared/pinned.ts'
import { getDatabase } from '../db/connection.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, tombstone, tombstoneRowsBy } from './records.ts'

const log = createLogger('DB:Pinned')

const TARGET_COLUMN = { moment: 'moment_id', thread: 'thread_id', reflection: 'chat_id', entry: 'entry_date' } as const

/** Returns the pinned items, without those that have been deleted. A day can be pinned before it has an entry. */
export function getPinnedItems(): PinnedListItem[] {
  return getDatabase()
    .prepare<[], PinnedListItem>(`
      select pins.id, item_type, moment_id, thread_id, chat_id, pins.entry_date, coalesce(position, 0) as position,
        case item_type
          when 'moment' then moments.name
          when 'thread' then threads.name
          when 'reflection' then chats.name
          else pins.entry_date
        end as label
      from pinned_items as pins
      left join moments on moments.id = moment_id
      left join threads on threads.id = thread_id
      left join chats on chats.id = chat_id
      left join entries on entries.entry_date = pins.entry_date
      where pins.deleted_at is null and case item_type
        when 'moment' then moments.deleted_at is null
        when 'thread' then threads.deleted_at is null
        when 'reflection' then chat_id is not null and chats.deleted_at is null
        when 'entry' then entries.deleted_at is null
      end
      order by pins.position, pins.updated_at desc`)
    .all()
}

export function getPinnedStatus(target: PinTarget): PinnedStatus {
  const pinnedId = getDatabase()
    .prepare<[string, string], string>(`
      select id from pinned_items where item_type = ? and ${TARGET_COLUMN[target.type]} = ? and deleted_at is null`)
    .pluck()
    .get(target.type, getTargetKey(target))
  return pinnedId ? { isPinned: true, pinnedId } : { isPinned: false, pinnedId: null }
}

/** Pins an item at the end of the list, unless it is already pinned. */
export function pinItem(target: PinTarget): { id: string; alreadyPinned: boolean } {
  const { pinnedId } = getPinnedStatus(target)
  if (pinnedId) return { id: pinnedId, alreadyPinned: true }

  const lastPosition = getDatabase()
    .prepare<[], number | null>('select max(position) from pinned_items where deleted_at is null')
    .pluck()
    .get()
  const position = (lastPosition ?? -1) + 1
  const pin = { item_type: target.type, [TARGET_COLUMN[target.type]]: getTargetKey(target), position }
  const id = insertRow('pinned_items', pin, nextWriteTime())
  log.debug('Pinned item created', { type: target.type, position })
  notifyLocalWrite('pin')
  return { id, alreadyPinned: false }
}

const getTargetKey = (target: PinTarget) => (target.type === 'entry' ? target.entryDate : target.id)

export function unpinItem(pinnedId: string): { success: true } {
  tombstone('pinned_items', [pinnedId], nextWriteTime())
  log.debug('Pinned item removed', { pinnedId })
  notifyLocalWrite('unpinning')
  return { success: true }
}

/**
 * Stores a new order of the pinned items. An id that isn't pinned any more still takes up a position, so gaps can
 * occur.
 */
export function reorderPinnedItems(orderedIds: string[]): { success: true } {
  if (orderedIds.length === 0) return { success: true }
  const setPosition = getDatabase().prepare<[number, string, string]>(`
    update pinned_items set position = ?, updated_at = ?, sync_status = 'dirty' where id = ? and deleted_at is null`)
  const now = nextWriteTime()
  getDatabase().transaction(() => {
    for (const [position, id] of orderedIds.entries()) setPosition.run(position, now, id)
  })()
  log.debug('Pinned items reordered', { count: orderedIds.length })
  notifyLocalWrite('order of pins')
  return { success: true }
}

export function deletePinsByMomentIds(momentIds: string[], now: string): number {
  return tombstoneRowsBy('pinned_items', 'moment_id', momentIds, now)
}

export function deletePinsByThreadIds(threadIds: string[], now: string): number {
  return tombstoneRowsBy('pinned_items', 'thread_id', threadIds, now)
}

export function deletePinsByChatIds(chatIds: string[], now: string): number {
  return tombstoneRowsBy('pinned_items', 'chat_id', chatIds, now)
}

/** Deletes the pins of the day to which the entry belongs. */
export function deletePinsByEntryId(entryId: string, now: string): number {
  const entryDate = getDatabase()
    .prepare<[string], string>('select entry_date from entries where id = ?')
    .pluck()
    .get(entryId)
  return entryDate ? tombstoneRowsBy('pinned_items', 'entry_date', [entryDate], now) : 0
}
