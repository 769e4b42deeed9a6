/**
 * Calls the listener when a sync cycle has ended and the changes of other devices are on this device. Images may still
 * be waiting to be uploaded then. Returns a function that removes the listener.
 */
export function onSyncEnded(listener: () => void): (() => void) | undefined {
  let mayBeSyncing = true // a sync cycle may already be running
  return globalThis.sync?.onStatusChange(({ status }) => {
    const isSyncing = status === 'syncing'
    if (mayBeSyncing && !isSyncing) listener()
    mayBeSyncing = isSyncing
  })
}
