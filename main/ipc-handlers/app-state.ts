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
import { handleAlways } from '../ipc/requests.ts'

const log = createLogger('AppStateIPC')

export function registerAppStateHandlers(): void {
  handleAlways('app-state:get', getAppState)
  handleAlways('app-state:refresh-service-status', refreshServiceStatus)
  handleAlways('app-state:diagnostics', collectDiagnostics)
  handleAlways('app-state:set-session-valid', (hasSession, accessToken) => ({
    success: setHasValidSession(hasSession, accessToken),
  }))
  handleAlways('app-state:update-access-token', (accessToken) => {
    updateAccessToken(accessToken)
    return { success: true }
  })
  handleAlways('app-state:clear-all-data', () => runWithOutcome('Failed to clear all app data', clearAllData))

  handleAlways('user-cache:exists', hasUserCache)

  handleAlways('onboarding:get-step', getCurrentOnboardingStep)
  handleAlways('onboarding:get-user-info', getOnboardingUserInfo)
  handleAlways('onboarding:start', (userId, email) =>
    runWithOutcome('Failed to start onboarding', () => createOnboardingCache(userId, email)),
  )
  handleAlways('onboarding:update-step', (step) =>
    runWithOutcome('Failed to update onboarding step', () => {
      if (!updateOnboardingStep(step)) return { success: false, error: 'No onboarding in progress' }
    }),
  )
  handleAlways('onboarding:complete', () => runWithOutcome('Failed to complete onboarding', completeOnboarding))
}

/** Runs an action and returns whether it succeeded. Never rejects, because the window shows its own error messages. */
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
