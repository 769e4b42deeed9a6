import type { ChangeLogRecord } from '../change-log.ts'

export interface ChangeLogRequests {
  'db:changeMoments:consume': (limit?: number) => ChangeLogRecord[]
  'db:changeMoments:prune': (olderThanMinutes?: number) => { success: true }
}

export interface ChangeLogNotices {
  /** There are changes to consume. */
  'db:changeLogs:written': () => void
}
