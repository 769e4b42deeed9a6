/** Reports the user's operating system and program version to the backend, once after each unlock. */

import { APP_VERSION, getSupabaseConfig } from '#config/environment.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getAppState, onAppStateChanged } from '../app-state/app-state.ts'
import { coalesceCalls } from '../coalesce-calls.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'

/**
 * Platforms not listed here are reported under Node's own name: "darwin" becomes "macos", but
 * "linux" stays "linux".
 */
const PLATFORM_NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macos', win32: 'windows' }

const REPORT_TIMEOUT_MS = 60_000

const log = createLogger('Metadata')

let subscriptions: (() => void)[] = []
/**
 * Set only after a successful report, so a failed one is tried again at the next change.
 */
let reportedForCurrentUnlock = false

export function setupMetadataReporter(): void {
  // Removes earlier listeners, so that a second setup doesn't leave two sets of them.
  teardownMetadataReporter()
  subscriptions = [
    onAppStateChanged(() => void evaluateAndReport()),
    getSessionTokenService().onTokenChanged(() => void evaluateAndReport()),
  ]
  // Covers a journal that is already unlocked at setup.
  void evaluateAndReport()
}

export function teardownMetadataReporter(): void {
  for (const unsubscribe of subscriptions) unsubscribe()
  subscriptions = []
  reportedForCurrentUnlock = false
}

const evaluateAndReport = coalesceCalls(async () => {
  const userId = getUnlockedUserId()
  // Only a lock or a missing user resets this. Going offline leaves it alone, so reconnecting
  // doesn't repeat a successful report.
  if (!userId) reportedForCurrentUnlock = false
  if (!userId || reportedForCurrentUnlock || !getAppState().capabilities.canUseAuth) return
  try {
    const accessToken = await getSessionTokenService().getFreshAccessToken()
    if (!accessToken) return
    await upsertPlatformAndAppVersion(userId, accessToken)
    // The user can change during the two awaits. If Ann's report finishes when Bea is active, the
    // flag stays false and Bea's report is still due.
    if (getUnlockedUserId() === userId) reportedForCurrentUnlock = true
    log.debug('App metadata reported')
  } catch (error) {
    // Don't retry now. The report is sent again when the app state or the access token changes.
    log.warn('App metadata reporting failed', { error })
  }
})

function getUnlockedUserId(): string | null {
  const { appState, user } = getAppState()
  return appState === 'APP_UNLOCKED' && user ? user.id : null
}

async function upsertPlatformAndAppVersion(userId: string, accessToken: string): Promise<void> {
  const { url, publishableKey } = getSupabaseConfig()
  // `on_conflict` and `merge-duplicates` together make this an upsert: a second report updates the
  // user's row instead of failing on the duplicate `user_id`.
  const response = await fetch(`${url}/rest/v1/metadata?on_conflict=user_id`, {
    method: 'POST',
    headers: {
      apikey: publishableKey,
      Authorization: `Bearer ${accessToken}`,
      'Content-Type': 'application/json',
      Prefer: 'resolution=merge-duplicates,return=minimal',
    },
    body: JSON.stringify({
      user_id: userId,
      platform: PLATFORM_NAMES[process.platform] ?? process.platform,
      app_version: APP_VERSION,
    }),
    signal: AbortSignal.timeout(REPORT_TIMEOUT_MS),
  })
  // The body isn't needed. Cancel it before the status check, so that failed responses release
  // their connection too.
  await response.body?.cancel()
  // `fetch` also resolves for statuses such as 500. Without this error, the caller would count
  // them as reported.
  if (!response.ok) throw new Error(`Metadata upsert failed with status ${response.status}`)
}
