import { beforeEach, expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { CURRENT_EMBEDDING, encodeFloat32Vector } from './moment-embeddings.ts'
import {
  fuseMomentRankings,
  getSearchedMoments,
  type MomentRanking,
  rankMomentsByEmbedding,
  rankMomentsByFts,
  readMoments,
  type SearchedMoments,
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
const names = (ranking: MomentRanking, { rowIds }: SearchedMoments) =>
  readMoments(Array.from(ranking, (place) => rowIds[place] as number)).map(({ name }) => name)

test('by words, the name counts most, and of equal matches the newer day', async () => {
  const thread = addRow('threads', {})
  addMoment({ date: '2026-01-01', name: 'Evening', content: 'We walked by the café, well past nine.' }, thread)
  addMoment({ date: '2026-01-02', name: 'Cafe' })
  addMoment({ date: '2026-01-04', name: 'Cafe', summary: null })
  addMoment({ date: '2026-01-03', name: 'Café', deleted_at: '2026-02-01T00:00:00.000Z' }, thread)
  const find = async (query: string, scope: MomentSearchScope = {}) => {
    const moments = getSearchedMoments(scope)
    return names(await rankMomentsByFts(query, moments), moments)
  }
  expect(await find(' The CAFÉ! ')).toEqual(['Cafe', 'Cafe', 'Evening'])
  expect(await rankMomentsByFts('cafe', getSearchedMoments({}))).toEqual(Int32Array.of(0, 1, 2))
  expect(await find('caf', { threadId: thread })).toEqual(['Evening'])
  expect(await find('by the', { toDate: '2026-01-01' })).toEqual(['Evening'])
  expect(await find('" OR x* -( a')).toEqual([])
})

/** A vector of unit length between two directions. */
const towards = (angle: number) => {
  const vector = Array<number>(CURRENT_EMBEDDING.dimensions).fill(0)
  vector[0] = Math.cos(angle)
  vector[5] = Math.sin(angle)
  return vector
}

test('by meaning, the vectors in memory follow every write', async () => {
  const add = (name: string, angle: number, embedding = {}) => {
    const moment_id = addMoment({ name, date: '2026-01-01' })
    const vector = encodeFloat32Vector(towards(angle))
    return addRow('moment_embeddings', { moment_id, ...CURRENT_EMBEDDING, status: 'ready', vector, ...embedding })
  }
  const find = async () => {
    const moments = getSearchedMoments({})
    return names(await rankMomentsByEmbedding(towards(0), moments), moments)
  }
  const far = add('far', 2)
  add('near', 0.301)
  add('nearer', 0.3)
  add('of another model', 0, { model: 'another' })
  add('damaged', 0, { vector: new Uint8Array(7) })
  expect(await find()).toEqual(['nearer', 'near', 'far'])

  getDatabase()
    .prepare('update moment_embeddings set vector = ? where id = ?')
    .run(encodeFloat32Vector(towards(0.1)), far)
  add('new', 0.2)
  expect(await find()).toEqual(['far', 'new', 'nearer', 'near'])
  getDatabase().prepare("update moment_embeddings set status = 'stale', vector = null where id = ?").run(far)
  getDatabase().exec("delete from moments where name = 'new'")
  expect(await find()).toEqual(['nearer', 'near'])
})

test('a moment that both rankings name comes before those that only one does', () => {
  expect(fuseMomentRankings(Int32Array.of(4, 2), Int32Array.of(3, 2))).toEqual(Int32Array.of(2, 4, 3))
  // First by words alone falls between the 14th and the 15th by meaning alone.
  const semantic = Int32Array.from({ length: 16 }, (_, place) => place + 1)
  expect(fuseMomentRankings(semantic, Int32Array.of(0)).indexOf(0)).toBe(14)
})
