/**
 * Pushes the rows of one table. A row only replaces a version that this device has pulled. If another device has
 * written a newer one, the row stays dirty: the next cycle pulls the newer version and merges both before it pushes.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { isTooMuchAtOnce } from '#services/backend/client.ts'
import { fatalSyncError, getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { LocalSyncRecord, SyncAcknowledgement } from '#services/sync/worker-messages.ts'
import { OTHER_KEYS } from '#shared/sync-tables.ts'
import { isCycleFatalRemoteError, isSchemaSyncError } from './errors.ts'
import { inParallel } from './in-parallel.ts'
import { hasPulled, type Position } from './pull.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('Push')

/** Updates are conditional, and need a request for each row. So several requests are sent in parallel. */
const UPDATES_AT_ONCE = 8

const UNIQUE_VIOLATION = '23505'
const FOREIGN_KEY_VIOLATION = '23503'

/** The `updated_at` of rows on the backend, by id. Rows that the backend doesn't have are missing. */
export type RemoteTimes = Map<string, string>

export class TablePush {
  errors = 0
  /** Rows that the backend has confirmed, but that aren't yet marked as synced in the journal. */
  acknowledged: SyncAcknowledgement[] = []
  /** The `updated_at` of each row that this cycle has pushed, by id. The cycle may replace these versions again. */
  readonly #writtenTimes = new Map<string, string>()

  constructor(
    readonly session: SyncSession,
    readonly table: SyncedTable,
    private readonly lastPulled: Position | null,
    /** Ids of the rows, of any table, that this cycle doesn't push. Rows that refer to them have to wait as well. */
    private readonly postponedIds: Set<unknown>,
  ) {}

  async pushRows(rows: LocalSyncRecord[]): Promise<void> {
    const remoteTimes = await this.fetchRemoteTimes(rows)
    // Chat messages are shown in the order of the backend's times.
    if (this.table === 'chat_messages') return this.#pushInOrder(rows, remoteTimes)
    const isOnBackend = ({ id }: LocalSyncRecord) => remoteTimes.has(id)
    await inParallel(rows.filter(isOnBackend), UPDATES_AT_ONCE, (row) => this.pushRow(row, remoteTimes))
    await this.#insert(rows.filter((row) => !isOnBackend(row)))
  }

  async #pushInOrder(rows: LocalSyncRecord[], remoteTimes: RemoteTimes) {
    let newRows: LocalSyncRecord[] = []
    for (const row of rows) {
      if (!remoteTimes.has(row.id)) {
        newRows.push(row)
        continue
      }
      await this.#insert(newRows)
      newRows = []
      await this.pushRow(row, remoteTimes)
    }
    await this.#insert(newRows)
  }

  async fetchRemoteTimes(rows: LocalSyncRecord[]): Promise<RemoteTimes> {
    return fetchRemoteTimes(
      this.session,
      this.table,
      rows.map(({ id }) => id),
    )
  }

  /** Returns whether the backend has the row now. */
  async pushRow(row: LocalSyncRecord, remoteTimes: RemoteTimes): Promise<boolean> {
    const time = remoteTimes.get(row.id)
    if (time === undefined) await this.#insert([row])
    else if (this.#refersToPostponed(row)) this.postpone(row)
    else if (hasPulled(this.lastPulled, time) || this.#writtenTimes.get(row.id) === time) await this.#update(row, time)
    else this.postpone(row)
    return this.#writtenTimes.has(row.id)
  }

  async #update(row: LocalSyncRecord, time: string) {
    const encrypt = await this.#loadEncryption()
    const { data, error, status } = await this.session.client
      .from(this.table)
      .update(encrypt(row))
      .eq('id', row.id)
      .eq('updated_at', time)
      .select('id,updated_at')
    if (error) await this.#handleError(row, error, status)
    else if (data[0]) this.#confirm(data[0])
    else this.postpone(row)
  }

  /** Inserts all rows in one request. If that is refused, it tries each half, so that a faulty row stops no others. */
  async #insert(rows: LocalSyncRecord[]): Promise<void> {
    const newRows: LocalSyncRecord[] = []
    for (const row of rows) {
      if (this.#refersToPostponed(row)) this.postpone(row)
      // The backend never had this deleted row, so there is nothing to push.
      else if (row.deleted_at) this.#confirm(row)
      else newRows.push(row)
    }
    const [first] = newRows
    if (!first) return
    const remote = newRows.map(await this.#loadEncryption())
    const { data, error, status } = await this.session.client.from(this.table).insert(remote).select('id,updated_at')
    if (!error) {
      for (const row of data) this.#confirm(row)
    } else if (newRows.length === 1) {
      await this.#handleError(first, error, status)
    } else {
      if (!isTooMuchAtOnce(error)) this.#throwUnlessRowSpecific(error)
      const half = Math.ceil(newRows.length / 2)
      await this.#insert(newRows.slice(0, half))
      await this.#insert(newRows.slice(half))
    }
  }

  /** The code for encryption is only loaded when it is needed, since most cycles push no rows. */
  async #loadEncryption() {
    const { toRemoteSyncRecord } = await import('./pushed-row.ts')
    return (row: LocalSyncRecord) => toRemoteSyncRecord(this.table, row, this.session)
  }

  #confirm({ id, updated_at }: Pick<LocalSyncRecord, 'id' | 'updated_at'>) {
    this.#writtenTimes.set(id, updated_at)
    this.acknowledged.push({ id, serverUpdatedAt: updated_at })
  }

  async #handleError(row: LocalSyncRecord, error: unknown, status: number) {
    this.#throwUnlessRowSpecific(error)
    if (status >= 500) throw error // the backend itself fails, so it would refuse every other row too
    const { code } = getSyncIssue(error)
    if (code === UNIQUE_VIOLATION) await this.#resolveDuplicate(row)
    // The backend lacks the row's parent. If that was written after its table had been pushed, the next cycle brings
    // it. If the backend has lost it, `resolveMissingParent` has it pushed again. If the journal has no parent for the
    // row, the backend lacks the account itself, because another device has deleted it.
    const comesLater =
      code === FOREIGN_KEY_VIOLATION && (await this.session.journal.resolveMissingParent(this.table, row.id))
    if (code === UNIQUE_VIOLATION || comesLater) this.postpone(row)
    else this.fail(row, error)
  }

  /**
   * Handles a row of which the backend has a duplicate under another id. If another device has just created the
   * duplicate, the next pull brings it, and nothing has to be done here. But if it was pulled and deleted long ago,
   * this device may have removed it, and no pull brings it again. The row then takes its id.
   */
  async #resolveDuplicate(row: LocalSyncRecord) {
    const key = OTHER_KEYS[this.table]
    if (!key) return
    const { client, journal, userId } = this.session
    let others = client.from(this.table).select('id,updated_at').eq('user_id', userId).neq('id', row.id)
    for (const column of key.columns) {
      others = row[column] === null ? others.is(column, null) : others.eq(column, row[column])
    }
    if (!key.alsoDeleted) others = others.is('deleted_at', null)
    const { data } = await others.limit(1).retry(false)
    const [duplicate] = data ?? []
    if (duplicate && hasPulled(this.lastPulled, duplicate.updated_at))
      await journal.adoptRemoteId(this.table, row.id, duplicate.id)
  }

  /** Throws errors that affect more than a single row. */
  #throwUnlessRowSpecific(error: unknown) {
    if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Remote access failed while pushing ${this.table}`, error)
    if (isSchemaSyncError(error)) throw error
  }

  fail(row: LocalSyncRecord, error: unknown) {
    const { message, code } = getSyncIssue(error)
    log.error('Record push failed', { table: this.table, recordId: row.id.slice(0, 8), error: message, code })
    this.errors++
    this.postpone(row)
  }

  /** Leaves a row to the next cycle. To keep their order, the later messages of the same chat have to wait as well. */
  postpone(row: LocalSyncRecord) {
    this.postponedIds.add(row.id)
    if (this.table === 'chat_messages') this.postponedIds.add(row.chat_id)
  }

  #refersToPostponed(row: LocalSyncRecord): boolean {
    return Object.values(row).some((value) => this.postponedIds.has(value))
  }
}

export async function fetchRemoteTimes(
  { client }: SyncSession,
  table: SyncedTable,
  ids: unknown[],
): Promise<RemoteTimes> {
  const { data, error } = await client.from(table).select('id,updated_at').in('id', ids).retry(false)
  if (!error) return new Map(data.map(({ id, updated_at }) => [id, updated_at]))
  if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Remote access failed while pushing ${table}`, error)
  throw error
}
