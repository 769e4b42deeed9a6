/**
 * The rows of one table on their way to the backend. Each replaces only what this device has seen. Where another device was
 * quicker, the row stays dirty: the next cycle pulls the other one first, and the two are joined here.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { isTooMuchAtOnce } from '#services/backend/client.ts'
import { fatalSyncError, getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { LocalSyncRecord, SyncAcknowledgement } from '#services/sync/worker-messages.ts'
import { OTHER_KEYS } from '#shared/sync-tables.ts'
import { isCycleFatalRemoteError, isSchemaSyncError } from './errors.ts'
import { inParallel } from './in-parallel.ts'
import { hasSeen, type Position } from './pull.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('Push')

/** Only single rows can be replaced on a condition, so several are on their way at a time. */
const UPDATES_AT_ONCE = 8

const ALREADY_THERE = '23505'
const LACKS_PARENT = '23503'

/** The `updated_at` of those rows that the backend has, by id. */
export type RowsThere = Map<string, string>

export class TablePush {
  errors = 0
  /** Confirmed by the backend, and not yet passed on to the journal. */
  acknowledged: SyncAcknowledgement[] = []
  /** What this cycle wrote itself counts as seen. */
  readonly #written = new Map<string, string>()

  constructor(
    readonly session: SyncSession,
    readonly table: SyncedTable,
    private readonly seen: Position | null,
    /** Rows of any table that stay behind in this cycle. Whatever refers to them waits with them. */
    private readonly left: Set<unknown>,
  ) {}

  async send(rows: LocalSyncRecord[]): Promise<void> {
    const there = await this.lookUp(rows)
    // A conversation is read in the order of the backend's times.
    if (this.table === 'chat_messages') return this.#sendInOrder(rows, there)
    const isThere = ({ id }: LocalSyncRecord) => there.has(id)
    await inParallel(rows.filter(isThere), UPDATES_AT_ONCE, (row) => this.sendOne(row, there))
    await this.#add(rows.filter((row) => !isThere(row)))
  }

  async #sendInOrder(rows: LocalSyncRecord[], there: RowsThere) {
    let added: LocalSyncRecord[] = []
    for (const row of rows) {
      if (!there.has(row.id)) {
        added.push(row)
        continue
      }
      await this.#add(added)
      added = []
      await this.sendOne(row, there)
    }
    await this.#add(added)
  }

  async lookUp(rows: LocalSyncRecord[]): Promise<RowsThere> {
    return findRows(
      this.session,
      this.table,
      rows.map(({ id }) => id),
    )
  }

  /** Answers whether the backend has it now. */
  async sendOne(row: LocalSyncRecord, there: RowsThere): Promise<boolean> {
    const time = there.get(row.id)
    if (time === undefined) await this.#add([row])
    else if (this.#waitsForOther(row)) this.leave(row)
    else if (hasSeen(this.seen, time) || this.#written.get(row.id) === time) await this.#replace(row, time)
    else this.leave(row)
    return this.#written.has(row.id)
  }

  async #replace(row: LocalSyncRecord, time: string) {
    const encrypt = await this.#loadEncryption()
    const { data, error, status } = await this.session.client
      .from(this.table)
      .update(encrypt(row))
      .eq('id', row.id)
      .eq('updated_at', time)
      .select('id,updated_at')
    if (error) await this.#refused(row, error, status)
    else if (data[0]) this.#confirm(data[0])
    else this.leave(row)
  }

  /** All in one request, and in smaller parts where that is refused. */
  async #add(rows: LocalSyncRecord[]): Promise<void> {
    const added = rows.filter((row) => {
      if (this.#waitsForOther(row)) this.leave(row)
      // What the backend never had needs no deletion there.
      else if (row.deleted_at) this.#confirm(row)
      else return true
      return false
    })
    const [first] = added
    if (!first) return
    const remote = added.map(await this.#loadEncryption())
    const { data, error, status } = await this.session.client.from(this.table).insert(remote).select('id,updated_at')
    if (!error) {
      for (const row of data) this.#confirm(row)
    } else if (added.length === 1) {
      await this.#refused(first, error, status)
    } else {
      if (!isTooMuchAtOnce(error)) this.#throwIfGeneral(error)
      const half = Math.ceil(added.length / 2)
      await this.#add(added.slice(0, half))
      await this.#add(added.slice(half))
    }
  }

  /** Most cycles have nothing to send, and never load what it takes. */
  async #loadEncryption() {
    const { toRemoteSyncRecord } = await import('./pushed-row.ts')
    return (row: LocalSyncRecord) => toRemoteSyncRecord(this.table, row, this.session)
  }

  #confirm({ id, updated_at }: Pick<LocalSyncRecord, 'id' | 'updated_at'>) {
    this.#written.set(id, updated_at)
    this.acknowledged.push({ id, serverUpdatedAt: updated_at })
  }

  async #refused(row: LocalSyncRecord, error: unknown, status: number) {
    this.#throwIfGeneral(error)
    if (status >= 500) throw error // the backend is in trouble, whichever row comes next
    const { code } = getSyncIssue(error)
    if (code === ALREADY_THERE) await this.#meetDouble(row)
    // A parent that was written only after its table was pushed comes with the next cycle. Others would never come. Without
    // any in the journal, the row lacks the account, which another device has deleted.
    const comesLater = code === LACKS_PARENT && (await this.session.journal.settleOrphan(this.table, row.id))
    if (code === ALREADY_THERE || comesLater) this.leave(row)
    else this.fail(row, error)
  }

  /**
   * The backend has the same thing under another id. If another device has just made it, the next pull brings it. But one
   * that was pulled long ago, and deleted, may be gone from here.
   */
  async #meetDouble(row: LocalSyncRecord) {
    const key = OTHER_KEYS[this.table]
    if (!key) return
    const { client, journal, userId } = this.session
    let others = client.from(this.table).select('id,updated_at').eq('user_id', userId).neq('id', row.id)
    for (const column of key.columns) {
      others = row[column] === null ? others.is(column, null) : others.eq(column, row[column])
    }
    if (!key.alsoDeleted) others = others.is('deleted_at', null)
    const { data } = await others.limit(1).retry(false)
    const [double] = data ?? []
    if (double && hasSeen(this.seen, double.updated_at)) await journal.takeRemoteId(this.table, row.id, double.id)
  }

  #throwIfGeneral(error: unknown) {
    if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Remote access failed while pushing ${this.table}`, error)
    if (isSchemaSyncError(error)) throw error
  }

  fail(row: LocalSyncRecord, error: unknown) {
    const { message, code } = getSyncIssue(error)
    log.error('Record push failed', { table: this.table, recordId: row.id.slice(0, 8), error: message, code })
    this.errors++
    this.leave(row)
  }

  /** It stays dirty, and so do the later messages of its chat. */
  leave(row: LocalSyncRecord) {
    this.left.add(row.id)
    if (this.table === 'chat_messages') this.left.add(row.chat_id)
  }

  #waitsForOther(row: LocalSyncRecord): boolean {
    return Object.values(row).some((value) => this.left.has(value))
  }
}

export async function findRows({ client }: SyncSession, table: SyncedTable, ids: unknown[]): Promise<RowsThere> {
  const { data, error } = await client.from(table).select('id,updated_at').in('id', ids).retry(false)
  if (!error) return new Map(data.map(({ id, updated_at }) => [id, updated_at]))
  if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Remote access failed while pushing ${table}`, error)
  throw error
}
