/**
 * Notifies the main process and the windows after changes in the journal. A notice doesn't contain the changed data;
 * its receiver reads that from the journal.
 */

import { createEvent } from '#services/in-process-event.ts'
import { notifyWindows } from '../ipc/notices.ts'

const databaseChanged = createEvent<void>('database-changed')
const finishedEntriesArrived = createEvent<string[]>('finished-entries-arrived')

/** Adds a listener in the main process that is called after every change in the journal. */
export const onDatabaseChanged = databaseChanged.on

/** Adds a listener that gets the ids of finished entries after sync has pulled them from another device. */
export const onFinishedEntriesArrived = finishedEntriesArrived.on

let scheduled = false

/**
 * Notifies all listeners and windows of a change in the journal, as soon as the code that is running now has ended. Its
 * transactions are committed by then. Several calls cause only one notice.
 */
export function notifyChangeLogsWritten(): void {
  if (scheduled) return
  scheduled = true
  queueMicrotask(() => {
    scheduled = false // reset this first, because a listener may write to the journal again
    databaseChanged.emit()
    notifyWindows('db:changeLogs:written')
  })
}

/** Call this after committing pulled rows. */
export function notifyFinishedEntriesArrived(entryIds: string[]): void {
  if (entryIds.length > 0) finishedEntriesArrived.emit(entryIds)
}
