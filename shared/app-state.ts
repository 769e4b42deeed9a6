/** What the user may do at this moment; the window picks its screen by it. */
export type AppStateKind =
  | 'NO_USER'
  | 'ONBOARDING_IN_PROGRESS'
  | 'BLOCKED_REQUIRES_INTERNET'
  | 'BLOCKED_REQUIRES_SERVER'
  | 'APP_LOCKED'
  | 'APP_UPDATING'
  | 'APP_UNLOCKED'
  | 'APP_UNLOCKED_NEEDS_REAUTH'

/** One reachability check. Both false before the first check, which then means "not checked yet". */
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

/** Progress of the one-time upgrade of the journal's stored ciphertext. */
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

/** What a user can hand to support: states only, no token and nothing of the journal. */
export interface Diagnostics {
  timestamp: string
  appState: AppStateSnapshot
  session: {
    userId: string | null
    hasAccessToken: boolean
    /** Negative once expired; null without a readable token. */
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
