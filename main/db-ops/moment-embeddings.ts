/**
 * Stores the vectors that are used to search moments by meaning. Each live moment has one row in `moment_embeddings`.
 * The row is "stale" until the AI service has created a vector from the moment's name and summary.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MomentRow } from '#db/records/memory.ts'
import { MOMENT_EMBEDDING_DIMENSIONS, MOMENT_EMBEDDING_MODEL } from '#services/ai/embeddings.ts'
import { getDatabase } from '../db/connection.ts'
import { RESERVED_FOR_OTHER_DEVICES } from './other-device-reservations.ts'
import { insertRow, nextWriteTime } from './records.ts'

export const CURRENT_EMBEDDING = { model: MOMENT_EMBEDDING_MODEL, dimensions: MOMENT_EMBEDDING_DIMENSIONS }

/** Returns the numbers as 32-bit floats in little-endian byte order, without a header. */
export function encodeFloat32Vector(values: ArrayLike<number>): Uint8Array {
  const bytes = new DataView(new ArrayBuffer(values.length * 4))
  for (let index = 0; index < values.length; index++) bytes.setFloat32(index * 4, values[index] as number, true)
  return new Uint8Array(bytes.buffer)
}

export function decodeFloat32Vector(stored: Uint8Array): Float32Array {
  if (stored.byteLength % 4 !== 0) throw new Error('Invalid Float32 vector byte length')
  const bytes = new DataView(stored.buffer, stored.byteOffset, stored.byteLength)
  const values = new Float32Array(stored.byteLength / 4)
  for (let index = 0; index < values.length; index++) values[index] = bytes.getFloat32(index * 4, true)
  return values
}

/** Adds the row for the vector of a new moment. Call this inside the transaction that adds the moment. */
export function createStaleMomentEmbedding(momentId: string, now: string): void {
  insertRow('moment_embeddings', { moment_id: momentId, ...CURRENT_EMBEDDING, status: 'stale' }, now)
}

/**
 * Makes sure that each live moment has a row for the current embedding model: adds missing rows, and resets those of
 * another model. Returns the number of written rows. After a change of the model these are all rows, so the work is
 * split into batches.
 */
export async function ensureMissingMomentEmbeddings(signal: AbortSignal): Promise<number> {
  let writtenCount = 0
  await runInBatches(signal, () => {
    const resetCount = resetRowsOfOtherModels()
    writtenCount += resetCount
    return resetCount > 0
  })
  let lastMoment: { date: string; id: string } | undefined = { date: '', id: '' }
  await runInBatches(signal, () => {
    const moments = lastMoment ? readMomentsAfter(lastMoment) : []
    const missing = moments.filter(({ hasRow }) => !hasRow)
    if (missing.length > 0) {
      const now = nextWriteTime()
      getDatabase().transaction(() => missing.forEach(({ id }) => void createStaleMomentEmbedding(id, now)))()
    }
    writtenCount += missing.length
    lastMoment = moments.at(-1)
    return lastMoment !== undefined
  })
  return writtenCount
}

/** The number of rows in a batch. It is small enough that a batch blocks the event loop only for a few milliseconds. */
const BATCH_SIZE = 200

function resetRowsOfOtherModels(): number {
  return getDatabase()
    .prepare(`
      update moment_embeddings set
        model = @model, dimensions = @dimensions, status = 'stale', vector = null, updated_at = @now, sync_status = 'dirty'
      where rowid in (
        select rowid from moment_embeddings where deleted_at is null and (model <> @model or dimensions <> @dimensions)
        limit ${BATCH_SIZE})`)
    .run({ ...CURRENT_EMBEDDING, now: nextWriteTime() }).changes
}

/**
 * Reads the next moments, ordered by date and id. This runs after every sync and goes through all moments. An index is
 * in the same order, so SQLite doesn't have to read the moments' rows.
 */
function readMomentsAfter(lastMoment: { date: string; id: string }) {
  return getDatabase()
    .prepare<object, { date: string; id: string; hasRow: 0 | 1 }>(`
      select date, id,
        exists (select 1 from moment_embeddings where moment_id = moments.id and deleted_at is null) as hasRow
      from moments where deleted_at is null and (date, id) > (@date, @id) order by date, id limit ${BATCH_SIZE}`)
    .all(lastMoment)
}

/**
 * Returns the ids of all moments that need a vector, oldest first. If `entryId` is given, returns only those of this
 * entry.
 */
export async function listMomentsToEmbed(signal: AbortSignal, entryId?: string): Promise<string[]> {
  const staleRows: { row: number; id: string; date: string }[] = []
  await runInBatches(signal, () => {
    const batch = getDatabase()
      .prepare<object, (typeof staleRows)[number]>(`
        select moment_embeddings.rowid as row, moments.id, date from moment_embeddings
        join moments on moments.id = moment_id and moments.deleted_at is null ${entryId ? 'and entry_id = @entryId' : ''}
        where status = 'stale' and moment_embeddings.deleted_at is null and moment_embeddings.rowid > @after
          and entry_id not in ${RESERVED_FOR_OTHER_DEVICES}
        order by moment_embeddings.rowid limit ${BATCH_SIZE}`)
      .all({ entryId, after: staleRows.at(-1)?.row ?? 0 })
    staleRows.push(...batch)
    return batch.length > 0
  })
  return staleRows.sort((a, b) => compareText(a.date, b.date) || compareText(a.id, b.id)).map(({ id }) => id)
}

const compareText = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0)

/** Calls `runBatch` until it returns false. Other events can run between two batches. */
async function runInBatches(signal: AbortSignal, runBatch: () => boolean) {
  while (runBatch()) {
    await nextTurn()
    signal.throwIfAborted()
  }
}

export type EmbeddedText = Pick<MomentRow, 'id' | 'name' | 'summary'>

/**
 * Returns the texts from which the vectors of these moments are created. Leaves out moments that no longer need a
 * vector.
 */
export function getTextsToEmbed(momentIds: string[]): EmbeddedText[] {
  return getDatabase()
    .prepare<[string], EmbeddedText>(`
      select moments.id, name, summary from json_each(?) as wanted
      join moments on moments.id = wanted.value and moments.deleted_at is null
      join moment_embeddings on moment_id = moments.id and moment_embeddings.deleted_at is null and +status = 'stale'
      order by wanted.key`)
    .all(JSON.stringify(momentIds))
}

/**
 * Stores the vector of a moment. Returns false and stores nothing if the moment's text has changed since, or if another
 * device's vector has arrived.
 */
export function markMomentEmbeddingReady({ id, name, summary }: EmbeddedText, vector: number[], now: string): boolean {
  const { changes } = getDatabase()
    .prepare(`
      update moment_embeddings set status = 'ready', vector = @vector, updated_at = @now, sync_status = 'dirty'
      where moment_id = @id and deleted_at is null and status = 'stale' and model = @model and exists (
        select 1 from moments where id = @id and name is @name and summary is @summary and deleted_at is null)`)
    .run({ ...CURRENT_EMBEDDING, id, name, summary, now, vector: encodeFloat32Vector(vector) })
  return changes > 0
}
