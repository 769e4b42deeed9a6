export type DatabasePreparationFailure =
  | 'database_open_failed'
  | 'recovery_user_mismatch'
  | 'recovery_marker_invalid'
  | 'recovery_auth_unavailable'
  | 'recovery_preflight_failed'
  | 'recovery_sync_active'
  | 'migration_safety_check_failed'
  | 'migration_failed_with_unsynced_data'
  | 'recovery_marker_write_failed'
  | 'recovery_pull_failed'
  | 'recovery_delete_failed'
  | 'recovery_migration_failed'
  | 'recovery_marker_cleanup_failed'

/** The result of opening the journal after it was unlocked. */
export type DatabasePreparationResult =
  | { success: true; restored: boolean }
  | {
      success: false
      reason: DatabasePreparationFailure
      error: string
      /** Whether a restore from the backend has begun. The next attempt to open the journal continues it. */
      recoveryStarted: boolean
    }
