import type { AppUpdateState } from '../app-update.ts'

export interface AppUpdateRequests {
  /** Whether an optional update waits to be installed. */
  'app-update:is-ready': () => boolean
  /** False when there is nothing to install, or the question is already open. */
  'app-update:request-installation': () => boolean
  'app-update:get-state': () => AppUpdateState
  /** True when a download or an installation was started. */
  'app-update:retry-mandatory': () => boolean
}

export interface AppUpdateNotices {
  'app-update:state-changed': (state: AppUpdateState) => void
  'app-update:ready-changed': (ready: boolean) => void
}
