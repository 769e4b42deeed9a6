/*
 * Gathers a snapshot of the app state, the session and the three background managers. It only
 * reads what they already hold, so a manager that doesn't exist yet shows up as not ready.
 */
import type { Diagnostics } from '#shared/app-state.ts'
import { getAnalysisManager } from '../analysis/analysis-manager.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { readTokenClaims } from '../session/token-claims.ts'
import { getSyncManager } from '../sync/sync-manager.ts'
import { getSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { getAppState } from './app-state.ts'

/** Returns the program's state for support requests. It contains neither the access token nor text from the journal. */
export function collectDiagnostics(): Diagnostics {
  const now = new Date()
  const session = getSessionTokenService()
  const token = session.getStoredAccessToken()
  // `expiresAt` counts seconds, so `now` is divided by 1000 below. With 90.5 seconds left the
  // report says 90, and after expiry the number is negative. It uses the device's clock, while
  // `isTokenExpired` follows the backend's time, so the two fields can disagree.
  const expiresAt = token === null ? null : readTokenClaims(token).expiresAt
  return {
    timestamp: now.toISOString(),
    appState: getAppState(),
    session: {
      userId: session.getUserId(),
      hasAccessToken: token !== null,
      tokenExpiresInSeconds: expiresAt === null ? null : Math.floor(expiresAt - now.getTime() / 1000),
      tokenExpired: token === null ? null : session.isTokenExpired(token),
    },
    workers: {
      syncManagerReady: getSyncManager() !== null,
      analysisManagerReady: getAnalysisManager() !== null,
      synthesisManagerReady: getSynthesisManager() !== null,
      synthesisGenerating: getSynthesisManager()?.getIsGenerating() ?? false,
    },
  }
}
