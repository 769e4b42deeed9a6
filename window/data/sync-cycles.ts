/**
 * Called whenever a cycle of sync has ended, also where photos still wait to be sent: what other devices said has come all
 * the same. Answers how to stop listening.
 */
export function onSyncEnded(listener: () => void): (() => void) | undefined {
  let wasSyncing = true // perhaps in a cycle that had begun before
  return globalThis.sync?.onStatusChange(({ status }) => {
    const isSyncing = status === 'syncing'
    if (wasSyncing && !isSyncing) listener()
    wasSyncing = isSyncing
  })
}
