import { beforeEach, expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { CURRENT_EMBEDDING, encodeFloat32Vector } from './moment-embeddings.ts'
import {
  fuseMomentRankings,
  getMomentsByRowIds,
  getMomentsInScope,
  type MomentRanking,
  type MomentsInScope,
  rankMomentsByEmbedding,
  rankMomentsByFts,
} from './moment-ranking.ts'
import type { MomentSearchScope } from './moment-search.ts'

useTestJournal()

let entry_id: string
beforeEach(() => {
  entry_id = addRow('entries', {})
})
const addMoment = (moment: Parameters<typeof addRow<'moments'>>[1], threadId?: string) => {
  const id = addRow('moments', { entry_id, ...moment })
  if (threadId) addRow('relations', { moment_id: id, thread_id: threadId, entry_id })
  return id
}
const readNames = (ranking: MomentRanking, { rowIds }: MomentsInScope) =>
  getMomentsByRowIds(Array.from(ranking, (place) => rowIds[place] as number)).map(({ name }) => name)

test('ranks by words: the name counts most, and equal matches are ordered by date, newest first', async () => {
  const thread = addRow('threads', {})
  addMoment({ date: '2026-01-01', name: 'Evening', content: 'We walked by the café, well past nine.' }, thread)
  addMoment({ date: '2026-01-02', name: 'Cafe' })
  addMoment({ date: '2026-01-04', name: 'Cafe', summary: null })
  addMoment({ date: '2026-01-03', name: 'Café', deleted_at: '2026-02-01T00:00:00.000Z' }, thread)
  const findNames = async (query: string, scope: MomentSearchScope = {}) => {
    const moments = getMomentsInScope(scope)
    return readNames(await rankMomentsByFts(query, moments), moments)
  }
  expect(await findNames(' The CAFÉ! ')).toEqual(['Cafe', 'Cafe', 'Evening'])
  expect(await rankMomentsByFts('cafe', getMomentsInScope({}))).toEqual(Int32Array.of(0, 1, 2))
  expect(await findNames('caf', { threadId: thread })).toEqual(['Evening'])
  expect(await findNames('by the', { toDate: '2026-01-01' })).toEqual(['Evening'])
  expect(await findNames('" OR x* -( a')).toEqual([])
})

/** Returns a vector with the length 1. The smaller the angle between two such vectors, the more similar they are. */
const unitVector = (angle: number) => {
  const vector = Array<number>(CURRENT_EMBEDDING.dimensions).fill(0)
  vector[0] = Math.cos(angle)
  vector[5] = Math.sin(angle)
  return vector
}

test('ranks by meaning, and updates the vectors in memory after every write', async () => {
  const addMomentWithVector = (name: string, angle: number, embedding = {}) => {
    const moment_id = addMoment({ name, date: '2026-01-01' })
    const vector = encodeFloat32Vector(unitVector(angle))
    return addRow('moment_embeddings', { moment_id, ...CURRENT_EMBEDDING, status: 'ready', vector, ...embedding })
  }
  const findNames = async () => {
    const moments = getMomentsInScope({})
    return readNames(await rankMomentsByEmbedding(unitVector(0), moments), moments)
  }
  const far = addMomentWithVector('far', 2)
  addMomentWithVector('near', 0.301)
  addMomentWithVector('nearer', 0.3)
  addMomentWithVector('of another model', 0, { model: 'another' })
  addMomentWithVector('damaged', 0, { vector: new Uint8Array(7) })
  expect(await findNames()).toEqual(['nearer', 'near', 'far'])

  getDatabase()
    .prepare('update moment_embeddings set vector = ? where id = ?')
    .run(encodeFloat32Vector(unitVector(0.1)), far)
  addMomentWithVector('new', 0.2)
  expect(await findNames()).toEqual(['far', 'new', 'nearer', 'near'])
  getDatabase().prepare("update moment_embeddings set status = 'stale', vector = null where id = ?").run(far)
  getDatabase().exec("delete from moments where name = 'new'")
  expect(await findNames()).toEqual(['nearer', 'near'])
})

test('ranks a moment that is in both rankings before those that are only in one', () => {
  expect(fuseMomentRankings(Int32Array.of(4, 2), Int32Array.of(3, 2))).toEqual(Int32Array.of(2, 4, 3))
  // The best match by words alone is ranked between the 14th and the 15th best match by meaning alone.
  const semantic = Int32Array.from({ length: 16 }, (_, place) => place + 1)
  expect(fuseMomentRankings(semantic, Int32Array.of(0)).indexOf(0)).toBe(14)
})
