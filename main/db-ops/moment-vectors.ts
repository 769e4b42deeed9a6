/**
 * The vectors of all moments, kept in memory while a journal is open, since reading them takes longer than anyone waits for
 * an answer. One signed byte a dimension is enough to rank by; the best are then compared exactly (`moment-search.ts`).
 *
 * Whoever writes a vector need not know of this. Temporary triggers note in a temporary table what to read again after all
 * have been read once. Only `insert or replace` would get past them.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { getDatabase, NO_OPEN_JOURNAL } from '../db/connection.ts'
import type { Connection } from '../db/open-encrypted-database.ts'
import { CURRENT_EMBEDDING, decodeFloat32Vector } from './moment-embeddings.ts'

const { dimensions: DIMENSIONS } = CURRENT_EMBEDDING

/** Leaves out what another model made, and what is damaged. */
const IS_SEARCHABLE = `
  moment_embeddings.deleted_at is null and status = 'ready' and model = '${CURRENT_EMBEDDING.model}'
  and length(vector) = ${DIMENSIONS * Float32Array.BYTES_PER_ELEMENT}`

/** How long the event loop may be held while vectors are read. */
const TURN_MS = 6
const ROWS_A_STEP = 50

/** By row id of the moment, which SQLite gives without gaps. */
interface Block {
  vectors: Int8Array
  /** What one step of a byte is worth in each vector; 0 where there is none. */
  steps: Float32Array
}
const MOMENTS_A_BLOCK = 1024

interface Memory {
  blocks: Block[]
  /** The last row of the table that was read; null once all were. */
  lastRow: number | null
}

const memories = new WeakMap<Connection, Memory>()

/**
 * Resolves once the vectors in memory are those of the file. Called as soon as a search becomes likely, so that the first
 * one need not wait.
 */
export async function loadMomentVectors(): Promise<void> {
  const connection = getDatabase()
  let memory = memories.get(connection)
  if (!memory) {
    connection.transaction(() => connection.exec(NOTE_WHAT_CHANGES))()
    memory = { blocks: [], lastRow: 0 }
    memories.set(connection, memory)
  }
  for (;;) {
    const turnEnds = performance.now() + TURN_MS
    while (performance.now() < turnEnds) {
      if (memory.lastRow !== null) readNext(connection, memory, memory.lastRow)
      else if (!readWhatChanged(connection, memory.blocks)) return
    }
    await nextTurn()
    if (!connection.open) throw new Error(NO_OPEN_JOURNAL)
  }
}

const NOTE_WHAT_CHANGES = `
  create temp table changed_vectors (moment_id text);
  create temp trigger changed_vectors_insert after insert on main.moment_embeddings
    begin insert into changed_vectors values (new.moment_id); end;
  create temp trigger changed_vectors_update after update of moment_id, vector, status, model, dimensions, deleted_at
    on main.moment_embeddings begin insert into changed_vectors values (old.moment_id), (new.moment_id); end;
  create temp trigger changed_vectors_delete after delete on main.moment_embeddings
    begin insert into changed_vectors values (old.moment_id); end;`

/** In the order of the table, which is that of the file. */
function readNext(connection: Connection, memory: Memory, lastRow: number) {
  const rows = connection
    .prepare<[number], { row: number; rowId: number | null; vector: Uint8Array | null }>(`
      select moment_embeddings.rowid as row, moments.rowid as rowId, iif(${IS_SEARCHABLE}, vector, null) as vector
      from moment_embeddings not indexed left join moments on moments.id = moment_id
      where moment_embeddings.rowid > ? order by moment_embeddings.rowid limit ${ROWS_A_STEP}`)
    .all(lastRow)
  for (const { rowId, vector } of rows) if (rowId !== null && vector) remember(memory.blocks, rowId, vector)
  memory.lastRow = rows.at(-1)?.row ?? null
}

/** Reads a few of them. Answers whether there were any. */
function readWhatChanged(connection: Connection, blocks: Block[]): boolean {
  const changed = connection
    .prepare<[], { place: number; momentId: string }>(`
      select rowid as place, moment_id as momentId from changed_vectors order by rowid limit ${ROWS_A_STEP}`)
    .all()
  const read = connection.prepare<[string], { rowId: number; vector: Uint8Array | null }>(`
    select moments.rowid as rowId, vector from moments
    left join moment_embeddings on moment_id = moments.id and ${IS_SEARCHABLE}
    where moments.id = ?`)
  for (const { momentId } of changed) {
    const moment = read.get(momentId)
    if (moment) remember(blocks, moment.rowId, moment.vector)
  }
  connection.prepare('delete from changed_vectors where rowid <= ?').run(changed.at(-1)?.place ?? 0)
  return changed.length > 0
}

/** Reads the bytes where they lie, which takes two thirds of the time that copying them first does. */
function remember(blocks: Block[], rowId: number, stored: Uint8Array | null) {
  const number = Math.floor(rowId / MOMENTS_A_BLOCK)
  const place = rowId % MOMENTS_A_BLOCK
  blocks[number] ??= {
    vectors: new Int8Array(MOMENTS_A_BLOCK * DIMENSIONS),
    steps: new Float32Array(MOMENTS_A_BLOCK),
  }
  const { vectors, steps } = blocks[number]
  steps[place] = 0
  if (!stored) return
  const bytes = new DataView(stored.buffer, stored.byteOffset, stored.byteLength)
  let most = 0
  for (let at = 0; at < stored.byteLength; at += 4) most = Math.max(most, Math.abs(bytes.getFloat32(at, true)))
  const step = most / 127
  if (!(step > 0)) return
  steps[place] = step
  for (let index = 0; index < DIMENSIONS; index++) {
    vectors[place * DIMENSIONS + index] = Math.round(bytes.getFloat32(index * 4, true) / step)
  }
}

/** How near each of these moments is to a vector of unit length, from -1 to 1; NaN for one without a vector. */
export function scoreMoments(rowIds: ArrayLike<number>, query: Float32Array): Float64Array {
  const { blocks } = memories.get(getDatabase()) ?? { blocks: [] }
  const scores = new Float64Array(rowIds.length)
  for (let index = 0; index < rowIds.length; index++) {
    const rowId = rowIds[index] as number
    const block = blocks[Math.floor(rowId / MOMENTS_A_BLOCK)]
    const place = rowId % MOMENTS_A_BLOCK
    const step = block?.steps[place]
    scores[index] = block && step ? step * dot(block.vectors, place * DIMENSIONS, query) : Number.NaN
  }
  return scores
}

/** The same from the file, without what a byte leaves out. For a few hundred moments; one that has just lost its vector is last. */
export function scoreMomentsExactly(rowIds: number[], query: Float32Array): Float64Array {
  const vectors = getDatabase()
    .prepare<[string], Uint8Array | null>(`
      select vector from json_each(?) as wanted left join moments on moments.rowid = wanted.value
      left join moment_embeddings on moment_id = moments.id and ${IS_SEARCHABLE}
      order by wanted.key`)
    .pluck()
    .all(JSON.stringify(rowIds))
  return Float64Array.from(vectors, (vector) => (vector ? dot(decodeFloat32Vector(vector), 0, query) : -1))
}

/** Four sums side by side take half the time of one. */
function dot(vectors: Int8Array | Float32Array, from: number, query: Float32Array): number {
  let [a, b, c, d] = [0, 0, 0, 0]
  for (let index = 0; index < DIMENSIONS; index += 4) {
    a += (vectors[from + index] as number) * (query[index] as number)
    b += (vectors[from + index + 1] as number) * (query[index + 1] as number)
    c += (vectors[from + index + 2] as number) * (query[index + 2] as number)
    d += (vectors[from + index + 3] as number) * (query[index + 3] as number)
  }
  return a + b + c + d
}
