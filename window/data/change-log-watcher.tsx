import { type QueryClient, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { createChangeLogInvalidator } from './change-log-invalidator.ts'
import { refreshChats } from './chats.ts'
import { hasDatabaseApi } from './database-api.ts'
import { onSyncEnded } from './sync-cycles.ts'

const BATCH_SIZE = 500
const READINESS_POLL = 300
const PRUNE_INTERVAL = 60_000
const PRUNE_AGE_MINUTES = 1440

/** Refreshes what the window shows when the main process has changed it, for whatever reason. */
export function ChangeLogWatcherMount() {
  useChangeLogWatcher()
  return null
}

export function useChangeLogWatcher(): void {
  const cache = useQueryClient()
  useEffect(() => watchChangeLog(cache), [cache])
}

function watchChangeLog(cache: QueryClient): () => void {
  const { applyChanges, invalidateSearch, invalidateSynced, invalidateAnalysisScheduling } =
    createChangeLogInvalidator(cache)
  const stopNotices = [
    globalThis.analysis?.onSchedulingChanged?.(invalidateAnalysisScheduling),
    globalThis.reflect?.onAttentionChanged?.(() => void refreshChats(cache)),
    onSyncEnded(invalidateSynced),
  ]
  let stopChanges: (() => void) | undefined
  let isStopped = false
  let isDraining = false
  let mayHaveMore = false
  let prunedAt = 0

  async function start() {
    if (!hasDatabaseApi() || !database.changeMoments) return
    // There are no changes to read before the first unlock.
    while (!isStopped && !(await isDatabaseOpen())) await new Promise((resolve) => setTimeout(resolve, READINESS_POLL))
    if (isStopped) return
    stopChanges = database.changeMoments.onWritten(() => {
      invalidateSearch()
      void drain()
    })
    await drain()
  }

  /** However many notices come in during a run, one more run answers them all. */
  async function drain() {
    mayHaveMore = true
    if (isDraining) return
    isDraining = true
    while (mayHaveMore && !isStopped) {
      mayHaveMore = false
      await applyNextBatch().catch((error) => console.error('[changeLogWatcher] Failed to consume change_logs', error))
    }
    isDraining = false
  }

  async function applyNextBatch() {
    const changes = await database.changeMoments.consume({ limit: BATCH_SIZE })
    if (isStopped || changes.length === 0) return
    if (changes.length >= BATCH_SIZE) mayHaveMore = true
    applyChanges(changes)
    if (Date.now() - prunedAt < PRUNE_INTERVAL) return
    prunedAt = Date.now()
    void database.changeMoments.prune({ olderThanMinutes: PRUNE_AGE_MINUTES }).catch(() => {})
  }

  void start()
  return () => {
    isStopped = true
    for (const stop of stopNotices) stop?.()
    stopChanges?.()
  }
}

function isDatabaseOpen(): Promise<boolean> {
  return database.isInitialized().catch(() => false)
}
