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
  if (facts.onboardingInProgress) {
    return missingService(facts.service) ?? (facts.hasValidSession ? 'ONBOARDING_IN_PROGRESS' : 'NO_USER')
  }
  if (!facts.hasKnownUser) return missingService(facts.service) ?? 'NO_USER'
  if (!facts.journalOpen) return 'APP_LOCKED'
  if (!facts.hasValidSession) return 'APP_UNLOCKED_NEEDS_REAUTH'
  const updateDue = facts.journalUpdate !== 'complete' && facts.journalUpdate !== 'deferred'
  const updatePossible = !facts.serviceChecked || !missingService(facts.service)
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
