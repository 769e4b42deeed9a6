import type { ChangeLogRecord } from '../change-log.ts'

export interface ChangeLogRequests {
  'db:changeMoments:consume': (limit?: number) => ChangeLogRecord[]
  'db:changeMoments:prune': (olderThanMinutes?: number) => { success: true }
}

export interface ChangeLogNotices {
  /** Tells the page to fetch new changes with `db:changeMoments:consume`. */
  'db:changeLogs:written': () => void
}
