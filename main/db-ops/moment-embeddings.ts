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
  const resetCount = await resetEmbeddingsOfOtherModels(signal)
  const addedCount = await addMissingEmbeddingRows(signal)
  return resetCount + addedCount
}

/** The number of rows in a batch. It is small enough that a batch blocks the event loop only for a few milliseconds. */
const BATCH_SIZE = 200

/** Lets other events run between two batches. Throws if the work has been aborted. */
async function pauseBetweenBatches(signal: AbortSignal): Promise<void> {
  await nextTurn()
  signal.throwIfAborted()
}

async function resetEmbeddingsOfOtherModels(signal: AbortSignal): Promise<number> {
  let resetCount = 0
  while (true) {
    const batchCount = resetOutdatedEmbeddingBatch()
    if (batchCount === 0) return resetCount
    resetCount += batchCount
    await pauseBetweenBatches(signal)
  }
}

function resetOutdatedEmbeddingBatch(): number {
  return getDatabase()
    .prepare(`
      update moment_embeddings set
        model = @model, dimensions = @dimensions, status = 'stale', vector = null, updated_at = @now, sync_status = 'dirty'
      where rowid in (
        select rowid from moment_embeddings where deleted_at is null and (model <> @model or dimensions <> @dimensions)
        limit ${BATCH_SIZE})`)
    .run({ ...CURRENT_EMBEDDING, now: nextWriteTime() }).changes
}

async function addMissingEmbeddingRows(signal: AbortSignal): Promise<number> {
  let addedCount = 0
  let previous = { date: '', id: '' }
  while (true) {
    const moments = readMomentsAfter(previous)
    const lastMoment = moments.at(-1)
    if (!lastMoment) return addedCount
    const momentsWithoutRow = moments.filter(({ hasRow }) => !hasRow)
    if (momentsWithoutRow.length > 0) addStaleEmbeddingRows(momentsWithoutRow)
    addedCount += momentsWithoutRow.length
    previous = lastMoment
    await pauseBetweenBatches(signal)
  }
}

function addStaleEmbeddingRows(moments: { id: string }[]): void {
  const now = nextWriteTime()
  getDatabase().transaction(() => {
    for (const { id } of moments) createStaleMomentEmbedding(id, now)
  })()
}

/**
 * Reads the next moments, ordered by date and id. An index contains both columns, so SQLite doesn't have to read the
 * rows of the moments. This saves time, because all moments are checked after every sync.
 */
function readMomentsAfter(previous: { date: string; id: string }) {
  return getDatabase()
    .prepare<object, { date: string; id: string; hasRow: 0 | 1 }>(`
      select date, id,
        exists (select 1 from moment_embeddings where moment_id = moments.id and deleted_at is null) as hasRow
      from moments where deleted_at is null and (date, id) > (@date, @id) order by date, id limit ${BATCH_SIZE}`)
    .all(previous)
}

/**
 * Returns the ids of all moments that need a vector, oldest first. With `entryId`, returns only those of this entry.
 */
export async function listMomentIdsToEmbed(signal: AbortSignal, entryId?: string): Promise<string[]> {
  const moments: MomentWithoutVector[] = []
  let lastRow = 0
  while (true) {
    const batch = readMomentsWithoutVector(lastRow, entryId)
    const lastMoment = batch.at(-1)
    if (!lastMoment) break
    moments.push(...batch)
    lastRow = lastMoment.row
    await pauseBetweenBatches(signal)
  }
  return moments.sort(compareByDate).map(({ id }) => id)
}

interface MomentWithoutVector {
  /** The row id in `moment_embeddings`. */
  row: number
  id: string
  date: string
}

function readMomentsWithoutVector(afterRow: number, entryId?: string): MomentWithoutVector[] {
  return getDatabase()
    .prepare<object, MomentWithoutVector>(`
      select moment_embeddings.rowid as row, moments.id, date from moment_embeddings
      join moments on moments.id = moment_id and moments.deleted_at is null ${entryId ? 'and entry_id = @entryId' : ''}
      where status = 'stale' and moment_embeddings.deleted_at is null and moment_embeddings.rowid > @after
        and entry_id not in ${RESERVED_FOR_OTHER_DEVICES}
      order by moment_embeddings.rowid limit ${BATCH_SIZE}`)
    .all({ entryId, after: afterRow })
}

function compareByDate(a: MomentWithoutVector, b: MomentWithoutVector): number {
  return compareText(a.date, b.date) || compareText(a.id, b.id)
}

function compareText(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}

export type MomentTextToEmbed = Pick<MomentRow, 'id' | 'name' | 'summary'>

/** Returns the texts from which vectors are created. Leaves out moments that don't need a vector any more. */
export function getMomentTextsToEmbed(momentIds: string[]): MomentTextToEmbed[] {
  return getDatabase()
    .prepare<[string], MomentTextToEmbed>(`
      select moments.id, name, summary from json_each(?) as wanted
      join moments on moments.id = wanted.value and moments.deleted_at is null
      join moment_embeddings on moment_id = moments.id and moment_embeddings.deleted_at is null and +status = 'stale'
      order by wanted.key`)
    .all(JSON.stringify(momentIds))
}

/**
 * Stores the vector of a moment. Returns false and stores nothing if the moment's text has changed since the vector was
 * requested, or if a vector from another device has been pulled.
 */
export function markMomentEmbeddingReady(
  { id, name, summary }: MomentTextToEmbed,
  vector: number[],
  now: string,
): boolean {
  const { changes } = getDatabase()
    .prepare(`
      update moment_embeddings set status = 'ready', vector = @vector, updated_at = @now, sync_status = 'dirty'
      where moment_id = @id and deleted_at is null and status = 'stale' and model = @model and exists (
        select 1 from moments where id = @id and name is @name and summary is @summary and deleted_at is null)`)
    .run({ ...CURRENT_EMBEDDING, id, name, summary, now, vector: encodeFloat32Vector(vector) })
  return changes > 0
}
