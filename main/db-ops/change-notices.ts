/** Who hears that something was committed. Everyone reads the journal itself to learn what. */

import { createEvent } from '#services/in-process-event.ts'
import { notifyWindows } from '../ipc/notices.ts'

const databaseChanged = createEvent<void>('database-changed')
const finishedEntriesArrived = createEvent<string[]>('finished-entries-arrived')

/** For work inside the main process that follows the journal. */
export const onDatabaseChanged = databaseChanged.on

/** Finished entries that other devices wrote. */
export const onFinishedEntriesArrived = finishedEntriesArrived.on

let scheduled = false

/** However many writes one pass of the event loop makes, all hear of them once, when they are committed. */
export function notifyChangeLogsWritten(): void {
  if (scheduled) return
  scheduled = true
  queueMicrotask(() => {
    scheduled = false // first, since a listener may write again
    databaseChanged.emit()
    notifyWindows('db:changeLogs:written')
  })
}

/** After the commit of a page that sync pulled. */
export function notifyFinishedEntriesArrived(entryIds: string[]): void {
  if (entryIds.length > 0) finishedEntriesArrived.emit(entryIds)
}
