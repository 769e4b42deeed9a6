/**
 * The vectors by which moments are found by meaning. A live moment has one row, which is "stale" until the service has made
 * a vector of the moment's name and summary.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MomentRow } from '#db/records/memory.ts'
import { MOMENT_EMBEDDING_DIMENSIONS, MOMENT_EMBEDDING_MODEL } from '#services/ai/embeddings.ts'
import { getDatabase } from '../db/connection.ts'
import { RESERVED_FOR_OTHER_DEVICES } from './other-device-reservations.ts'
import { insertRow, nextWriteTime } from './records.ts'

export const CURRENT_EMBEDDING = { model: MOMENT_EMBEDDING_MODEL, dimensions: MOMENT_EMBEDDING_DIMENSIONS }

/** Little-endian single precision, without a header. */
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

/** For a new moment, inside the transaction that writes it. */
export function createStaleMomentEmbedding(momentId: string, now: string): void {
  insertRow('moment_embeddings', { moment_id: momentId, ...CURRENT_EMBEDDING, status: 'stale' }, now)
}

/**
 * Gives each live moment a row of the current model, where it has none or one of another. Answers how many rows that took.
 * After a change of the model it is all of them, so this goes on over many turns of the event loop.
 */
export async function ensureMissingMomentEmbeddings(signal: AbortSignal): Promise<number> {
  let written = 0
  await inTurns(signal, () => {
    const reset = resetOutdatedRows()
    written += reset
    return reset > 0
  })
  let last: { date: string; id: string } | undefined = { date: '', id: '' }
  await inTurns(signal, () => {
    const moments = last ? readMomentsAfter(last) : []
    const missing = moments.filter(({ hasRow }) => !hasRow)
    if (missing.length > 0) {
      const now = nextWriteTime()
      getDatabase().transaction(() => missing.forEach(({ id }) => void createStaleMomentEmbedding(id, now)))()
    }
    written += missing.length
    last = moments.at(-1)
    return last !== undefined
  })
  return written
}

/** So many rows are written in well below the time that the event loop may be held. */
const ROWS_A_TURN = 200

function resetOutdatedRows(): number {
  return getDatabase()
    .prepare(`
      update moment_embeddings set
        model = @model, dimensions = @dimensions, status = 'stale', vector = null, updated_at = @now, sync_status = 'dirty'
      where rowid in (
        select rowid from moment_embeddings where deleted_at is null and (model <> @model or dimensions <> @dimensions)
        limit ${ROWS_A_TURN})`)
    .run({ ...CURRENT_EMBEDDING, now: nextWriteTime() }).changes
}

/** Each synchronisation asks for all of them, so this order is that of an index, which saves reading the moments themselves. */
function readMomentsAfter(last: { date: string; id: string }) {
  return getDatabase()
    .prepare<object, { date: string; id: string; hasRow: 0 | 1 }>(`
      select date, id,
        exists (select 1 from moment_embeddings where moment_id = moments.id and deleted_at is null) as hasRow
      from moments where deleted_at is null and (date, id) > (@date, @id) order by date, id limit ${ROWS_A_TURN}`)
    .all(last)
}

/** The moments that wait for a vector, oldest first; of one entry, or of all. Listed once for many requests. */
export async function listMomentsToEmbed(signal: AbortSignal, entryId?: string): Promise<string[]> {
  const waiting: { row: number; id: string; date: string }[] = []
  await inTurns(signal, () => {
    const found = getDatabase()
      .prepare<object, (typeof waiting)[number]>(`
        select moment_embeddings.rowid as row, moments.id, date from moment_embeddings
        join moments on moments.id = moment_id and moments.deleted_at is null ${entryId ? 'and entry_id = @entryId' : ''}
        where status = 'stale' and moment_embeddings.deleted_at is null and moment_embeddings.rowid > @after
          and entry_id not in ${RESERVED_FOR_OTHER_DEVICES}
        order by moment_embeddings.rowid limit ${ROWS_A_TURN}`)
      .all({ entryId, after: waiting.at(-1)?.row ?? 0 })
    waiting.push(...found)
    return found.length > 0
  })
  return waiting.sort((a, b) => compare(a.date, b.date) || compare(a.id, b.id)).map(({ id }) => id)
}

const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0)

/** Does one piece after the other, each in a turn of the event loop, as long as they say that there is more. */
async function inTurns(signal: AbortSignal, piece: () => boolean) {
  while (piece()) {
    await nextTurn()
    signal.throwIfAborted()
  }
}

export type EmbeddedText = Pick<MomentRow, 'id' | 'name' | 'summary'>

/** What the vectors of these moments are made of. One that needs none any more is left out. */
export function getTextsToEmbed(momentIds: string[]): EmbeddedText[] {
  return getDatabase()
    .prepare<[string], EmbeddedText>(`
      select moments.id, name, summary from json_each(?) as wanted
      join moments on moments.id = wanted.value and moments.deleted_at is null
      join moment_embeddings on moment_id = moments.id and moment_embeddings.deleted_at is null and +status = 'stale'
      order by wanted.key`)
    .all(JSON.stringify(momentIds))
}

/** Does nothing when the moment reads differently by now, or has its vector from another device. */
export function markMomentEmbeddingReady({ id, name, summary }: EmbeddedText, vector: number[], now: string): boolean {
  const { changes } = getDatabase()
    .prepare(`
      update moment_embeddings set status = 'ready', vector = @vector, updated_at = @now, sync_status = 'dirty'
      where moment_id = @id and deleted_at is null and status = 'stale' and model = @model and exists (
        select 1 from moments where id = @id and name is @name and summary is @summary and deleted_at is null)`)
    .run({ ...CURRENT_EMBEDDING, id, name, summary, now, vector: encodeFloat32Vector(vector) })
  return changes > 0
}
