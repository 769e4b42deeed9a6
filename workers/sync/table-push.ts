/**
 * Pushes the rows of one table. A row only replaces a version that this device has already pulled. If another device
 * has written a later one, the row stays dirty: the next cycle pulls the later version, merges both and then pushes the
 * row.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { shouldRetryWithFewerRows } from '#services/backend/client.ts'
import { fatalSyncError, getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { LocalSyncRecord, SyncAcknowledgement } from '#services/sync/worker-messages.ts'
import { NATURAL_KEYS } from '#shared/sync-tables.ts'
import { isCycleFatalRemoteError, isSchemaSyncError } from './errors.ts'
import { forEachInParallel } from './for-each-in-parallel.ts'
import { hasPulled, type Position } from './pull.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('Push')

/**
 * The number of rows that are updated in parallel. Each row needs its own request, because the backend only updates a
 * row if it still has the expected version.
 */
const UPDATES_AT_ONCE = 8

const UNIQUE_VIOLATION = '23505'
const FOREIGN_KEY_VIOLATION = '23503'

/** The `updated_at` of rows on the backend, by id. Rows that the backend doesn't have are missing. */
export type RemoteTimes = Map<string, string>

export class TablePush {
  errors = 0
  /** Ids of the rows that are being pushed, and of those that couldn't be pushed. */
  readonly unconfirmedIds = new Set<string>()
  /** The rows that the backend has confirmed, but that aren't yet marked as synced on this device. */
  readonly confirmations: SyncAcknowledgement[] = []
  /**
   * The `updated_at` of each row that this cycle has pushed, by id. The cycle is allowed to overwrite these versions,
   * because it has written them itself.
   */
  readonly #pushedTimes = new Map<string, string>()

  constructor(
    readonly session: SyncSession,
    readonly table: SyncedTable,
    private readonly lastPulled: Position | null,
    /**
     * Ids of the rows, of any table, that have to wait for the next cycle. Rows that refer to them have to wait as
     * well.
     */
    private readonly postponedIds: Set<unknown>,
  ) {}

  async pushRows(rows: LocalSyncRecord[]): Promise<void> {
    const remoteTimes = await this.fetchRemoteTimes(rows)
    // Chat messages are shown in the order of the backend's times.
    if (this.table === 'chat_messages') return this.#pushInOrder(rows, remoteTimes)
    const isOnBackend = ({ id }: LocalSyncRecord) => remoteTimes.has(id)
    await forEachInParallel(rows.filter(isOnBackend), UPDATES_AT_ONCE, (row) => this.pushRow(row, remoteTimes))
    await this.#insert(rows.filter((row) => !isOnBackend(row)))
  }

  /**
   * Pushes the rows in the given order. Consecutive rows that the backend doesn't have yet are inserted in one request.
   */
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
    const ids = rows.map(({ id }) => id)
    return fetchRemoteTimes(this.session, this.table, ids)
  }

  /** Inserts or updates a row. Returns whether the backend has this version now. */
  async pushRow(row: LocalSyncRecord, remoteTimes: RemoteTimes): Promise<boolean> {
    const remoteTime = remoteTimes.get(row.id)
    if (remoteTime === undefined) await this.#insert([row])
    else if (this.#canReplace(row, remoteTime)) await this.#update(row, remoteTime)
    else this.postpone(row)
    return this.#pushedTimes.has(row.id)
  }

  #canReplace(row: LocalSyncRecord, remoteTime: string): boolean {
    const isKnownVersion = hasPulled(this.lastPulled, remoteTime) || this.#pushedTimes.get(row.id) === remoteTime
    return isKnownVersion && !this.#refersToPostponed(row)
  }

  /** Updates a row only if its `updated_at` on the backend is still the expected one. */
  async #update(row: LocalSyncRecord, expectedTime: string) {
    const encrypt = await this.#loadEncryption()
    const { data, error, status } = await this.session.client
      .from(this.table)
      .update(encrypt(row))
      .eq('id', row.id)
      .eq('updated_at', expectedTime)
      .select('id,updated_at')
    if (error) await this.#handleRefusedRow(row, error, status)
    else if (data[0]) this.#confirm(data[0])
    else this.postpone(row)
  }

  /** Inserts all rows in one request. If the backend refuses it, each half is tried again, to find the faulty rows. */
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
    const remoteRows = newRows.map(await this.#loadEncryption())
    const { data, error, status } = await this.session.client
      .from(this.table)
      .insert(remoteRows)
      .select('id,updated_at')
    if (!error) {
      for (const row of data) this.#confirm(row)
    } else if (newRows.length === 1) {
      await this.#handleRefusedRow(first, error, status)
    } else {
      if (!shouldRetryWithFewerRows(error)) this.#throwUnlessRowSpecific(error)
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
    this.#pushedTimes.set(id, updated_at)
    this.confirmations.push({ id, serverUpdatedAt: updated_at })
  }

  /**
   * Handles a row that the backend has refused: it either waits for the next cycle, or counts as an error. Throws if
   * other rows would fail as well.
   */
  async #handleRefusedRow(row: LocalSyncRecord, error: unknown, status: number) {
    this.#throwUnlessRowSpecific(error)
    const hasBackendFailed = status >= 500
    if (hasBackendFailed) throw error
    const { code } = getSyncIssue(error)
    if (code === UNIQUE_VIOLATION) {
      await this.#resolveDuplicate(row)
      this.postpone(row)
    } else if (code === FOREIGN_KEY_VIOLATION && (await this.#handleMissingParent(row))) {
      this.postpone(row)
    } else {
      this.fail(row, error)
    }
  }

  /**
   * Handles a row whose parent (the row that it refers to) is missing on the backend. Either the parent was written
   * after its table had been pushed, or the backend has lost it. In both cases, the next cycle pushes the parent.
   *
   * Returns false if the row has no parent on this device. What is missing on the backend is then the account itself,
   * because another device has deleted it.
   */
  #handleMissingParent(row: LocalSyncRecord): Promise<boolean> {
    return this.session.journal.deleteOrphanOrMarkParentAsDirty(this.table, row.id)
  }

  /**
   * Handles a local row if the backend has a row for the same thing with another id. If this device hasn't pulled the
   * backend's row yet, the next pull merges the two rows.
   *
   * If this device has already pulled the backend's row but no longer has it, that row was deleted long ago, and this
   * device has removed it permanently. No pull returns it again, so the local row gets the id of the backend's row.
   */
  async #resolveDuplicate(row: LocalSyncRecord) {
    const duplicate = await this.#fetchDuplicate(row)
    if (duplicate && hasPulled(this.lastPulled, duplicate.updated_at)) {
      await this.session.journal.adoptRemoteId(this.table, row.id, duplicate.id)
    }
  }

  /** Returns the backend's row that stands for the same thing as the given row, but has another id. */
  async #fetchDuplicate(row: LocalSyncRecord) {
    const key = NATURAL_KEYS[this.table]
    if (!key) return undefined
    const { client, userId } = this.session
    let matches = client.from(this.table).select('id,updated_at').eq('user_id', userId).neq('id', row.id)
    for (const column of key.columns) {
      matches = row[column] === null ? matches.is(column, null) : matches.eq(column, row[column])
    }
    if (!key.includesDeletedRows) matches = matches.is('deleted_at', null)
    const { data } = await matches.limit(1).retry(false)
    return data?.[0]
  }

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

  /**
   * Makes a row wait for the next cycle. The later messages of the same chat have to wait as well, to keep their order.
   */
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
