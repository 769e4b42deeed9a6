import { type QueryClient, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { createChangeLogInvalidator } from './change-log-invalidator.ts'
import { refreshChats } from './chats.ts'
import { hasDatabaseApi } from './database-api.ts'
import { onSyncEnded } from './sync-cycles.ts'

const BATCH_SIZE = 500
const READINESS_POLL_MS = 300
const PRUNE_INTERVAL_MS = 60_000
const PRUNE_AGE_MINUTES = 1440

/** Updates what the page shows after each change of the journal, such as a sync or an analysis. */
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
  const unsubscribeFunctions = [
    globalThis.analysis?.onSchedulingChanged?.(invalidateAnalysisScheduling),
    globalThis.reflect?.onAttentionChanged?.(() => void refreshChats(cache)),
    onSyncEnded(invalidateSynced),
  ]
  let stopListeningForWrites: (() => void) | undefined
  let isStopped = false
  let lastPrunedAt = 0

  async function startWhenDatabaseIsOpen() {
    if (!hasDatabaseApi() || !database.changeMoments) return
    // Wait until the journal is unlocked for the first time. Before that, there is no change log to read.
    while (!isStopped && !(await isDatabaseOpen()))
      await new Promise((resolve) => setTimeout(resolve, READINESS_POLL_MS))
    if (isStopped) return
    stopListeningForWrites = database.changeMoments.onWritten(() => {
      invalidateSearch()
      void applyNewChanges()
    })
    await applyNewChanges()
  }

  const applyNewChanges = runOneAtATime(async () => {
    if (isStopped) return
    await applyNextBatch().catch((error) => console.error('[changeLogWatcher] Failed to consume change_logs', error))
  })

  async function applyNextBatch() {
    const changes = await database.changeMoments.consume({ limit: BATCH_SIZE })
    if (isStopped || changes.length === 0) return
    const mayHaveMore = changes.length >= BATCH_SIZE
    if (mayHaveMore) void applyNewChanges()
    applyChanges(changes)
    if (Date.now() - lastPrunedAt < PRUNE_INTERVAL_MS) return
    lastPrunedAt = Date.now()
    void database.changeMoments.prune({ olderThanMinutes: PRUNE_AGE_MINUTES }).catch(() => {})
  }

  void startWhenDatabaseIsOpen()
  return () => {
    isStopped = true
    for (const unsubscribe of unsubscribeFunctions) unsubscribe?.()
    stopListeningForWrites?.()
  }
}

/**
 * Returns a function that runs the task, but never twice at the same time. If it is called during a run, the task runs
 * once more afterwards.
 */
function runOneAtATime(task: () => Promise<void>): () => Promise<void> {
  let isRunning = false
  let mustRunAgain = false
  return async () => {
    mustRunAgain = true
    if (isRunning) return
    isRunning = true
    while (mustRunAgain) {
      mustRunAgain = false
      await task()
    }
    isRunning = false
  }
}

function isDatabaseOpen(): Promise<boolean> {
  return database.isInitialized().catch(() => false)
}
