/** Called whenever a cycle of sync has ended, which may have brought files that were missing. */
export function onSyncEnded(listener: () => void): () => void {
  let wasSyncing = false
  return sync.onStatusChange(({ status }) => {
    const isSyncing = status === 'syncing'
    if (wasSyncing && !isSyncing) listener()
    wasSyncing = isSyncing
  })
}
