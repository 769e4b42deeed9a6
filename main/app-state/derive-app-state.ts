import type { AppStateKind, JournalUpdate, ServiceStatus } from '#shared/app-state.ts'

export interface AppStateInputs {
  onboardingInProgress: boolean
  /** False if the user cache is missing or damaged. The user then signs in again, which restores the keys. */
  hasKnownUser: boolean
  /** Whether the journal is unlocked and its database is ready. */
  journalOpen: boolean
  hasValidSession: boolean
  /** The state of the journal update: the first sync on this device, which also re-encrypts older data. */
  journalUpdate: JournalUpdate['status']
  service: ServiceStatus
  /** False until the first check of the services. `service` has no meaning until then. */
  serviceChecked: boolean
}

/** Returns the app state for these inputs. It never depends on the previous state. */
export function deriveAppState(inputs: AppStateInputs): AppStateKind {
  const { onboardingInProgress, hasKnownUser, journalOpen, hasValidSession } = inputs
  const serviceProblem = findServiceProblem(inputs.service)

  if (onboardingInProgress) {
    // Keep the onboarding open even when offline. It may be showing the recovery phrase, which can't be shown again.
    if (journalOpen) return 'ONBOARDING_IN_PROGRESS'
    if (serviceProblem) return serviceProblem
    return hasValidSession ? 'ONBOARDING_IN_PROGRESS' : 'NO_USER'
  }
  if (!hasKnownUser) return serviceProblem ?? 'NO_USER'
  if (!journalOpen) return 'APP_LOCKED'
  // Don't ask the user to sign in again while offline.
  if (!hasValidSession && !serviceProblem) return 'APP_UNLOCKED_NEEDS_REAUTH'
  const isUpdateDue = inputs.journalUpdate !== 'complete' && inputs.journalUpdate !== 'deferred'
  const isUpdatePossible = !inputs.serviceChecked || !serviceProblem
  return isUpdateDue && isUpdatePossible ? 'APP_UPDATING' : 'APP_UNLOCKED'
}

function findServiceProblem({ hasInternet, isSupabaseAvailable }: ServiceStatus): AppStateKind | null {
  if (!hasInternet) return 'BLOCKED_REQUIRES_INTERNET'
  return isSupabaseAvailable ? null : 'BLOCKED_REQUIRES_SERVER'
}

export function mustDeferJournalUpdate(inputs: AppStateInputs): boolean {
  if (!inputs.journalOpen || inputs.journalUpdate === 'complete') return false
  const isServiceLost = inputs.serviceChecked && findServiceProblem(inputs.service) !== null
  const hasSessionEndedDuringUpdate = !inputs.hasValidSession && inputs.journalUpdate === 'running'
  return isServiceLost || hasSessionEndedDuringUpdate
}
