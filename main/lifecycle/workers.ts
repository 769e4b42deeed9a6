/**
 * Starts sync, the analysis and the writing of chapters for the signed-in user, as soon as the app state allows it.
 * This module never stops these services. They pause by themselves when the app state changes, and other modules stop
 * them before the journal is closed.
 */

import { createLogger } from '#services/logging/logger.ts'
import { type AnalysisManager, getAnalysisManager } from '../analysis/analysis-manager.ts'
import { getAppState, getStoredAccessToken, onAppStateChanged } from '../app-state/app-state.ts'
import { coalesceCalls } from '../coalesce-calls.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { getSyncManager, type SyncManager } from '../sync/sync-manager.ts'
import { getSynthesisManager, type SynthesisManager } from '../synthesis/synthesis-manager.ts'

const log = createLogger('WorkerLifecycle')

let subscriptions: (() => void)[] = []
let syncInitializedUserId: string | null = null
/** The user for whom the analysis and the writing of chapters were started. */
let initializedUserId: string | null = null

export function setupWorkerLifecycle(): void {
  teardownWorkerLifecycle()
  const sessions = getSessionTokenService()
  subscriptions = [
    onAppStateChanged(() => void evaluateAndUpdate()),
    sessions.onTokenChanged(({ accessToken }) => {
      getSyncManager()?.updateAccessToken(accessToken)
      void evaluateAndUpdate()
    }),
    sessions.onSessionInvalid(({ reason }) => log.warn('Session invalid while workers running', { reason })),
  ]
  void evaluateAndUpdate()
}

export function teardownWorkerLifecycle(): void {
  for (const unsubscribe of subscriptions) unsubscribe()
  subscriptions = []
  syncInitializedUserId = null
  initializedUserId = null
}

export const evaluateAndUpdate = coalesceCalls(async () => {
  try {
    await startAllowedWorkers()
  } catch (error) {
    log.error('Worker initialization failed', { error })
  }
})

async function startAllowedWorkers(): Promise<void> {
  const { appState, user, capabilities } = getAppState()
  const isUnlocked = appState === 'APP_UNLOCKED' || appState === 'APP_UPDATING'
  if (!user || !isUnlocked) {
    forgetUsersOfStoppedWorkers()
    return
  }
  const accessToken = getStoredAccessToken()
  if (!accessToken) {
    log.debug('Workers waiting for access token')
    return
  }
  const [sync, analysis, synthesis] = [getSyncManager(), getAnalysisManager(), getSynthesisManager()]
  if (!sync || !analysis || !synthesis) {
    log.warn('Workers waiting: manager singletons not ready')
    return
  }

  startSync(sync, user.id, accessToken)
  // Only sync is started while the journal is being converted to a newer encryption, or if the AI can't be used.
  const mayUseAi = appState === 'APP_UNLOCKED' && capabilities.canUseAI
  if (mayUseAi) await startAnalysisAndChapters(analysis, synthesis, user.id)
}

function startSync(sync: SyncManager, userId: string, accessToken: string): void {
  if (syncInitializedUserId === userId) return
  sync.initialize(userId, accessToken)
  syncInitializedUserId = userId
}

async function startAnalysisAndChapters(
  analysis: AnalysisManager,
  synthesis: SynthesisManager,
  userId: string,
): Promise<void> {
  if (initializedUserId === userId) return
  await analysis.initialize(userId)
  await synthesis.initialize(userId)
  analysis.start()
  synthesis.start()
  initializedUserId = userId
  log.info('Workers initialized')
}

/** Resets the stored user ids of services that no longer run. Otherwise, the next unlock would not start them again. */
function forgetUsersOfStoppedWorkers() {
  const { appState, user } = getAppState()
  if (!user || appState === 'APP_LOCKED') syncInitializedUserId = null
  const isAiWorkRunning = getAnalysisManager()?.getIsRunning() || getSynthesisManager()?.getIsRunning()
  if (!isAiWorkRunning) initializedUserId = null
}
