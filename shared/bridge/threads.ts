/*
 * Types the requests that read, change and delete threads. The reads by a single id can return
 * null, but an update returns undefined, so a strict comparison with null misses an update that
 * found nothing.
 */
import type { ThreadRow } from '#db/records/memory.ts'
import type { GraphThread, Thread, ThreadBrowseRow, ThreadChange, ThreadDetail } from '../threads.ts'

export interface ThreadRequests {
  'db:threads:getById': (id: string) => Thread | null
  'db:threads:getDetailById': (id: string) => ThreadDetail | null
  'db:threads:getAll': () => Thread[]
  'db:threads:getBrowseRows': () => ThreadBrowseRow[]
  'db:threads:getByIdsForGraph': (ids: string[]) => GraphThread[]
  /** Returns undefined if no thread has this id. */
  'db:threads:update': (id: string, change: ThreadChange) => ThreadRow | undefined
  'db:threads:delete': (id: string) => { relationsDeleted: number }
}
