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

/** How opening the journal after an unlock ended. */
export type DatabasePreparationResult =
  | { success: true; restored: boolean }
  | {
      success: false
      reason: DatabasePreparationFailure
      error: string
      /** A restore from the backend was begun, or waits to be continued. */
      recoveryStarted: boolean
    }
