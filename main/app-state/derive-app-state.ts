import type { AppStateKind, JournalUpdate, ServiceStatus } from '#shared/app-state.ts'

export interface AppStateFacts {
  onboardingInProgress: boolean
  /** Not when the cache is damaged: a new sign-in brings the keys back, and the journal is still there. */
  hasKnownUser: boolean
  /** The key is held and the database is open and ready. */
  journalOpen: boolean
  hasValidSession: boolean
  journalUpdate: JournalUpdate['status']
  service: ServiceStatus
  /** Before the first check the status says nothing. */
  serviceChecked: boolean
}

/** Nothing is remembered from the state before: the same facts always give the same answer. */
export function deriveAppState(facts: AppStateFacts): AppStateKind {
  const { onboardingInProgress, hasKnownUser, journalOpen, hasValidSession } = facts
  const missing = missingService(facts.service)

  if (onboardingInProgress) {
    // Nothing may take the recovery phrase away while it is written down: it is shown once.
    if (journalOpen) return 'ONBOARDING_IN_PROGRESS'
    return missing ?? (hasValidSession ? 'ONBOARDING_IN_PROGRESS' : 'NO_USER')
  }
  if (!hasKnownUser) return missing ?? 'NO_USER'
  if (!journalOpen) return 'APP_LOCKED'
  // Without a connection nobody can sign in again.
  if (!hasValidSession && !missing) return 'APP_UNLOCKED_NEEDS_REAUTH'
  const updateDue = facts.journalUpdate !== 'complete' && facts.journalUpdate !== 'deferred'
  const updatePossible = !facts.serviceChecked || !missing
  return updateDue && updatePossible ? 'APP_UPDATING' : 'APP_UNLOCKED'
}

function missingService({ hasInternet, isSupabaseAvailable }: ServiceStatus): AppStateKind | null {
  if (!hasInternet) return 'BLOCKED_REQUIRES_INTERNET'
  return isSupabaseAvailable ? null : 'BLOCKED_REQUIRES_SERVER'
}

/** Whether the upgrade has to wait: without the backend, or when the session ended in its middle. */
export function mustDeferJournalUpdate(facts: AppStateFacts): boolean {
  if (!facts.journalOpen || facts.journalUpdate === 'complete') return false
  const serviceGone = facts.serviceChecked && missingService(facts.service) !== null
  return serviceGone || (!facts.hasValidSession && facts.journalUpdate === 'running')
}
