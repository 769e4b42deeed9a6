/** Measures searching in ten years, and updating the embeddings that the search needs. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { vectorOf } from '#dev/ai-proxy/answers/embeddings.ts'
import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { getDatabase } from '#main/db/connection.ts'
import { ensureMissingMomentEmbeddings, getTextsToEmbed, listMomentsToEmbed } from '#main/db-ops/moment-embeddings.ts'
import {
  fuseMomentRankings,
  getSearchedMoments,
  rankMomentsByEmbedding,
  rankMomentsByFts,
  readMoments,
} from '#main/db-ops/moment-ranking.ts'
import { loadMomentVectors } from '#main/db-ops/moment-vectors.ts'
import { searchJournal } from '#main/search/search.ts'
import type { SearchOptions } from '#shared/search.ts'
import { type Measurement, median, medianTime } from './measurement.ts'

const MAX_BLOCK_MS = 50
const neverAborted = new AbortController().signal

export async function measure(): Promise<Measurement[]> {
  const close = openTenYearJournal()
  try {
    return [...(await measureSearch()), ...(await measureMomentSearch()), ...(await measureEmbedding())]
  } finally {
    close()
  }
}

async function measureSearch(): Promise<Measurement[]> {
  const readDays = getDatabase().prepare('select sum(length(cast(content as blob))) from entries')
  const searches: [what: string, options: SearchOptions, budget: number, baseline?: number][] = [
    ['recent items', { term: '' }, 5],
    ['recent conversations', { term: '', type: 'reflections' }, 5],
    ['a name', { term: 'Jonas' }, 50],
    ['a name, newest first', { term: 'Jonas', sort: 'newest' }, 50],
    ['common words, newest first', { term: 'an old friend', sort: 'newest' }, 150],
    ['a word that no entry contains', { term: 'xylophone' }, 120, medianTime(() => readDays.get())],
  ]
  const measurements = []
  for (const [what, options, budget, baseline] of searches) {
    const times = []
    for (let run = 0; run < 9; run++) times.push((await measureTurns(() => searchJournal(options))).total)
    measurements.push({ what: `search: ${what}`, ms: median(times), budget, ...(baseline && { baseline }) })
  }
  return measurements
}

async function measureMomentSearch(): Promise<Measurement[]> {
  const loading = await measureTurns(loadMomentVectors)
  const query = 'an old friend and an evening'
  const search = async () => {
    const moments = getSearchedMoments({})
    const semantic = await rankMomentsByEmbedding(vectorOf(query), moments)
    await nextTurn()
    const lexical = await rankMomentsByFts(query, moments)
    await nextTurn()
    const best = fuseMomentRankings(semantic, lexical).slice(0, 20)
    readMoments(Array.from(best, (place) => moments.rowIds[place] as number))
  }
  const searches = []
  for (let run = 0; run < 9; run++) searches.push(await measureTurns(search))
  return [
    { what: 'longest block while vectors are loaded', ms: loading.longestTurn, budget: MAX_BLOCK_MS },
    { what: 'find moments by words and meaning', ms: median(searches.map(({ total }) => total)), budget: 150 },
    {
      what: '  longest block of the main process',
      ms: median(searches.map(({ longestTurn }) => longestTurn)),
      budget: MAX_BLOCK_MS,
    },
  ]
}

async function measureEmbedding(): Promise<Measurement[]> {
  getDatabase().exec("update moment_embeddings set model = 'another model'")
  const updating = await measureTurns(() => ensureMissingMomentEmbeddings(neverAborted))
  const pendingMoments = await listMomentsToEmbed(neverAborted)
  return [
    { what: 'longest block after a change of the model', ms: updating.longestTurn, budget: MAX_BLOCK_MS },
    {
      what: 'read the next texts to embed',
      ms: medianTime(() => void getTextsToEmbed(pendingMoments.splice(0, 32))),
      budget: 5,
    },
  ]
}

/** Returns how long the work takes in total, and for how long it blocks the event loop at most. In milliseconds. */
async function measureTurns(work: () => Promise<unknown>): Promise<{ total: number; longestTurn: number }> {
  let longestTurn = 0
  let isDone = false
  let turnStartedAt = performance.now()
  const watchTurns = async () => {
    while (!isDone) {
      await nextTurn()
      longestTurn = Math.max(longestTurn, performance.now() - turnStartedAt)
      turnStartedAt = performance.now()
    }
  }
  const startedAt = performance.now()
  const watcher = watchTurns()
  await work()
  const total = performance.now() - startedAt
  isDone = true
  await watcher
  return { total, longestTurn }
}
