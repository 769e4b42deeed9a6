/**
 * Keeps the vectors of all moments in memory while a journal is open, because reading them for each search would take
 * too long. Each dimension is rounded to one signed byte. That is precise enough for a first ranking, and the best
 * matches are then compared exactly (`moment-ranking.ts`).
 *
 * Code that writes vectors doesn't have to update this cache. Temporary triggers write the ids of changed moments into
 * a temporary table, and the next search reads their vectors again. Never use `insert or replace` on
 * `moment_embeddings`: it deletes rows without starting these triggers.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { getDatabase, NO_OPEN_JOURNAL } from '../db/connection.ts'
import type { Connection } from '../db/open-encrypted-database.ts'
import { CURRENT_EMBEDDING, decodeFloat32Vector } from './moment-embeddings.ts'

const { dimensions: DIMENSIONS } = CURRENT_EMBEDDING

/** SQL condition for usable vectors. Leaves out damaged ones and those of another model. */
const IS_SEARCHABLE = `
  moment_embeddings.deleted_at is null and status = 'ready' and model = '${CURRENT_EMBEDDING.model}'
  and length(vector) = ${DIMENSIONS * Float32Array.BYTES_PER_ELEMENT}`

/** Milliseconds for which reading vectors may block the event loop. */
const MAX_BLOCKING_MS = 6
const ROWS_PER_QUERY = 50

/**
 * The vectors of moments whose row ids follow each other. Row ids have hardly any gaps, so few places in a block stay
 * empty.
 */
interface Block {
  vectors: Int8Array
  /** The factor that turns the bytes of each vector back into its numbers, or 0 if the moment has no vector. */
  scales: Float32Array
}
const MOMENTS_PER_BLOCK = 1024

interface VectorCache {
  blocks: Block[]
  /** The row id up to which the table has been read, or null once it has been read completely. */
  lastReadRow: number | null
}

const vectorCaches = new WeakMap<Connection, VectorCache>()

/**
 * Brings the vectors in memory up to date. Call this as soon as a search becomes likely, so that the first search
 * doesn't have to wait.
 */
export async function loadMomentVectors(): Promise<void> {
  const connection = getDatabase()
  const cache = vectorCaches.get(connection) ?? createVectorCache(connection)
  while (!updateCacheWithinTimeLimit(connection, cache)) {
    await nextTurn()
    if (!connection.open) throw new Error(NO_OPEN_JOURNAL)
  }
}

function createVectorCache(connection: Connection): VectorCache {
  connection.transaction(() => connection.exec(CREATE_CHANGE_TRIGGERS))()
  const cache: VectorCache = { blocks: [], lastReadRow: 0 }
  vectorCaches.set(connection, cache)
  return cache
}

/** Reads vectors for at most `MAX_BLOCKING_MS`. Returns whether the cache is up to date. */
function updateCacheWithinTimeLimit(connection: Connection, cache: VectorCache): boolean {
  const deadline = performance.now() + MAX_BLOCKING_MS
  while (performance.now() < deadline) {
    if (cache.lastReadRow !== null) cacheNextVectors(connection, cache, cache.lastReadRow)
    else if (cacheChangedVectors(connection, cache.blocks) === 0) return true
  }
  return false
}

const CREATE_CHANGE_TRIGGERS = `
  create temp table changed_vectors (moment_id text);
  create temp trigger changed_vectors_insert after insert on main.moment_embeddings
    begin insert into changed_vectors values (new.moment_id); end;
  create temp trigger changed_vectors_update after update of moment_id, vector, status, model, dimensions, deleted_at
    on main.moment_embeddings begin insert into changed_vectors values (old.moment_id), (new.moment_id); end;
  create temp trigger changed_vectors_delete after delete on main.moment_embeddings
    begin insert into changed_vectors values (old.moment_id); end;`

/** Reads the next vectors of the table. They are read by row id, because they are stored in this order. */
function cacheNextVectors(connection: Connection, cache: VectorCache, lastReadRow: number) {
  const rows = connection
    .prepare<[number], { row: number; rowId: number | null; vector: Uint8Array | null }>(`
      select moment_embeddings.rowid as row, moments.rowid as rowId, iif(${IS_SEARCHABLE}, vector, null) as vector
      from moment_embeddings not indexed left join moments on moments.id = moment_id
      where moment_embeddings.rowid > ? order by moment_embeddings.rowid limit ${ROWS_PER_QUERY}`)
    .all(lastReadRow)
  for (const { rowId: momentRowId, vector } of rows) {
    if (momentRowId !== null && vector) cacheVector(cache.blocks, momentRowId, vector)
  }
  const lastEmbedding = rows.at(-1)
  cache.lastReadRow = lastEmbedding?.row ?? null
}

/** Reads some of the changed vectors again. Returns their number, which is 0 if the cache is up to date. */
function cacheChangedVectors(connection: Connection, blocks: Block[]): number {
  const changed = connection
    .prepare<[], { place: number; momentId: string }>(`
      select rowid as place, moment_id as momentId from changed_vectors order by rowid limit ${ROWS_PER_QUERY}`)
    .all()
  const selectVector = connection.prepare<[string], { rowId: number; vector: Uint8Array | null }>(`
    select moments.rowid as rowId, vector from moments
    left join moment_embeddings on moment_id = moments.id and ${IS_SEARCHABLE}
    where moments.id = ?`)
  for (const { momentId } of changed) {
    const moment = selectVector.get(momentId)
    if (moment) cacheVector(blocks, moment.rowId, moment.vector)
  }
  connection.prepare('delete from changed_vectors where rowid <= ?').run(changed.at(-1)?.place ?? 0)
  return changed.length
}

/** Puts the vector of a moment into the cache, or removes it from there if `storedVector` is null. */
function cacheVector(blocks: Block[], rowId: number, storedVector: Uint8Array | null) {
  const blockIndex = Math.floor(rowId / MOMENTS_PER_BLOCK)
  const indexInBlock = rowId % MOMENTS_PER_BLOCK
  blocks[blockIndex] ??= {
    vectors: new Int8Array(MOMENTS_PER_BLOCK * DIMENSIONS),
    scales: new Float32Array(MOMENTS_PER_BLOCK),
  }
  const { vectors, scales } = blocks[blockIndex]
  const start = indexInBlock * DIMENSIONS
  scales[indexInBlock] = storedVector ? quantizeVector(storedVector, vectors, start) : 0
}

/**
 * Rounds a vector to whole numbers from -127 to 127, and writes them into `target`. Returns the factor that turns them
 * back into the original numbers, or 0 if all of these are zero. The numbers are read directly from the stored bytes,
 * because copying the bytes first would make this 50% slower.
 */
function quantizeVector(storedVector: Uint8Array, target: Int8Array, start: number): number {
  const numbers = new DataView(storedVector.buffer, storedVector.byteOffset, storedVector.byteLength)
  let largest = 0
  for (let index = 0; index < DIMENSIONS; index++) {
    largest = Math.max(largest, Math.abs(numbers.getFloat32(index * 4, true)))
  }
  const isUsable = largest > 0 // false for NaN, too
  if (!isUsable) return 0
  const scale = largest / 127
  for (let index = 0; index < DIMENSIONS; index++) {
    target[start + index] = Math.round(numbers.getFloat32(index * 4, true) / scale)
  }
  return scale
}

/**
 * Returns how similar in meaning each moment is to the query, from -1 to 1, or NaN if the moment has no vector. Uses
 * the rounded vectors in memory. The query's vector must be normalized.
 */
export function estimateSimilarities(rowIds: ArrayLike<number>, queryVector: Float32Array): Float64Array {
  const { blocks } = vectorCaches.get(getDatabase()) ?? { blocks: [] }
  const similarities = new Float64Array(rowIds.length).fill(Number.NaN)
  for (let index = 0; index < rowIds.length; index++) {
    const rowId = rowIds[index] as number
    const block = blocks[Math.floor(rowId / MOMENTS_PER_BLOCK)]
    const indexInBlock = rowId % MOMENTS_PER_BLOCK
    const scale = block?.scales[indexInBlock]
    if (!block || !scale) continue
    similarities[index] = scale * dotProduct(block.vectors, indexInBlock * DIMENSIONS, queryVector)
  }
  return similarities
}

/**
 * Returns how similar in meaning each moment is to the query. This is calculated with the exact vectors in the
 * database, not with the rounded ones in memory, so use it for a few hundred moments at most. A moment that has just
 * lost its vector gets -1, so that it is ranked last.
 */
export function calculateSimilarities(rowIds: number[], queryVector: Float32Array): Float64Array {
  const vectors = getDatabase()
    .prepare<[string], Uint8Array | null>(`
      select vector from json_each(?) as wanted left join moments on moments.rowid = wanted.value
      left join moment_embeddings on moment_id = moments.id and ${IS_SEARCHABLE}
      order by wanted.key`)
    .pluck()
    .all(JSON.stringify(rowIds))
  return Float64Array.from(vectors, (vector) => {
    return vector ? dotProduct(decodeFloat32Vector(vector), 0, queryVector) : -1
  })
}

/** Calculates four separate sums, which takes half the time of a single one. */
function dotProduct(vectors: Int8Array | Float32Array, start: number, queryVector: Float32Array): number {
  let [a, b, c, d] = [0, 0, 0, 0]
  for (let index = 0; index < DIMENSIONS; index += 4) {
    a += (vectors[start + index] as number) * (queryVector[index] as number)
    b += (vectors[start + index + 1] as number) * (queryVector[index + 1] as number)
    c += (vectors[start + index + 2] as number) * (queryVector[index + 2] as number)
    d += (vectors[start + index + 3] as number) * (queryVector[index + 3] as number)
  }
  return a + b + c + d
}
