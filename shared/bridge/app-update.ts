import type { AppUpdateState } from '../app-update.ts'

export interface AppUpdateRequests {
  /** Returns whether an optional update is ready to be installed. */
  'app-update:is-ready': () => boolean
  /**
   * Shows a dialog that offers to install the update. Returns false if there is no update or the dialog is already
   * open.
   */
  'app-update:request-installation': () => boolean
  'app-update:get-state': () => AppUpdateState
  /** Returns whether a download or an installation was started. */
  'app-update:retry-mandatory': () => boolean
}

export interface AppUpdateNotices {
  'app-update:state-changed': (state: AppUpdateState) => void
  'app-update:ready-changed': (ready: boolean) => void
}
