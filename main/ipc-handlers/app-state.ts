import { createLogger } from '#services/logging/logger.ts'
import type { Outcome } from '#shared/bridge/outcome.ts'
import { getAppState, setHasValidSession, updateAccessToken } from '../app-state/app-state.ts'
import { clearAllData } from '../app-state/clear-all-data.ts'
import { collectDiagnostics } from '../app-state/diagnostics.ts'
import { refreshServiceStatus } from '../app-state/service-status.ts'
import {
  completeOnboarding,
  createOnboardingCache,
  getCurrentOnboardingStep,
  getOnboardingUserInfo,
  updateOnboardingStep,
} from '../caches/onboarding-cache.ts'
import { hasUserCache } from '../caches/user-cache.ts'
import { handleEvenWhenLocked } from '../ipc/requests.ts'

const log = createLogger('AppStateIPC')

export function registerAppStateHandlers(): void {
  handleEvenWhenLocked('app-state:get', getAppState)
  handleEvenWhenLocked('app-state:refresh-service-status', refreshServiceStatus)
  handleEvenWhenLocked('app-state:diagnostics', collectDiagnostics)
  handleEvenWhenLocked('app-state:set-session-valid', (hasSession, accessToken) => ({
    success: setHasValidSession(hasSession, accessToken),
  }))
  handleEvenWhenLocked('app-state:update-access-token', (accessToken) => {
    updateAccessToken(accessToken)
    return { success: true }
  })
  handleEvenWhenLocked('app-state:clear-all-data', () => runWithOutcome('Failed to clear all app data', clearAllData))

  handleEvenWhenLocked('user-cache:exists', hasUserCache)

  handleEvenWhenLocked('onboarding:get-step', getCurrentOnboardingStep)
  handleEvenWhenLocked('onboarding:get-user-info', getOnboardingUserInfo)
  handleEvenWhenLocked('onboarding:start', (userId, email) =>
    runWithOutcome('Failed to start onboarding', () => createOnboardingCache(userId, email)),
  )
  handleEvenWhenLocked('onboarding:update-step', (step) =>
    runWithOutcome('Failed to update onboarding step', () => {
      if (!updateOnboardingStep(step)) return { success: false, error: 'No onboarding in progress' }
    }),
  )
  handleEvenWhenLocked('onboarding:complete', () => runWithOutcome('Failed to complete onboarding', completeOnboarding))
}

/**
 * Runs an action and returns whether it succeeded. An error is logged and returned but not thrown, because the window
 * shows its own error messages.
 */
async function runWithOutcome(
  failureMessage: string,
  action: () => Outcome | undefined | void | Promise<void>,
): Promise<Outcome> {
  try {
    return (await action()) ?? { success: true }
  } catch (error) {
    log.error(failureMessage, { error })
    return { success: false, error: String(error) }
  }
}
