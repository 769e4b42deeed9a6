import type { AppStateSnapshot, Diagnostics, ServiceStatus } from '../app-state.ts'
import type { Outcome } from './outcome.ts'

export interface AppStateRequests {
  'app-state:get': () => AppStateSnapshot
  /** Checks now whether the internet and the backend can be reached. */
  'app-state:refresh-service-status': () => ServiceStatus
  /** `success` is false if the token belongs to another account than the journal on this device. */
  'app-state:set-session-valid': (hasSession: boolean, accessToken?: string | null) => { success: boolean }
  'app-state:update-access-token': (accessToken: string) => { success: true }
  'app-state:clear-all-data': () => Outcome
  'app-state:diagnostics': () => Diagnostics
  'user-cache:exists': () => boolean
  'onboarding:get-step': () => string | null
  'onboarding:get-user-info': () => { user_id: string; email: string } | null
  'onboarding:start': (userId: string, email: string) => Outcome
  'onboarding:update-step': (step: string) => Outcome
  'onboarding:complete': () => Outcome
}

export interface AppStateNotices {
  'app-state:changed': (snapshot: AppStateSnapshot) => void
}
