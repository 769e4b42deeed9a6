/** What the user can do at the moment. The window chooses its screen by this state. */
export type AppStateKind =
  | 'NO_USER'
  | 'ONBOARDING_IN_PROGRESS'
  | 'BLOCKED_REQUIRES_INTERNET'
  | 'BLOCKED_REQUIRES_SERVER'
  | 'APP_LOCKED'
  | 'APP_UPDATING'
  | 'APP_UNLOCKED'
  | 'APP_UNLOCKED_NEEDS_REAUTH'

/** The result of the last connection check. Before the first check, both values are false. */
export interface ServiceStatus {
  hasInternet: boolean
  isSupabaseAvailable: boolean
}

export interface AppCapabilities {
  canUseAuth: boolean
  canUseOnboarding: boolean
  canUseSync: boolean
  canUseAI: boolean
}

type AvailabilityReason = 'ok' | 'offline' | 'supabase_unavailable'

/**
 * Progress of the journal update: the first sync on a device, which also re-encrypts older data in the current format.
 */
export interface JournalUpdate {
  status: 'pending' | 'running' | 'deferred' | 'error' | 'complete'
  /** Records checked so far. */
  processed: number
}

export interface AppStateSnapshot {
  journalUpdate: JournalUpdate
  appState: AppStateKind
  serviceStatus: ServiceStatus
  capabilities: AppCapabilities
  availabilityReason: AvailabilityReason
  user: { id: string; email: string } | null
}

/** A report that the user can send to support. It contains no access token and no text from the journal. */
export interface Diagnostics {
  timestamp: string
  appState: AppStateSnapshot
  session: {
    userId: string | null
    hasAccessToken: boolean
    /** Negative if the token has expired, null if there is no readable token. */
    tokenExpiresInSeconds: number | null
    tokenExpired: boolean | null
  }
  workers: {
    syncManagerReady: boolean
    analysisManagerReady: boolean
    synthesisManagerReady: boolean
    synthesisGenerating: boolean
  }
}
