/** Measures the search in a ten-year journal, and the update of the embeddings that the search needs. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { embedText } from '#dev/ai-proxy/answers/embeddings.ts'
import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { getDatabase } from '#main/db/connection.ts'
import {
  ensureMissingMomentEmbeddings,
  getMomentTextsToEmbed,
  listMomentIdsToEmbed,
} from '#main/db-ops/moment-embeddings.ts'
import {
  fuseMomentRankings,
  getMomentsByRowIds,
  getMomentsInScope,
  rankMomentsByEmbedding,
  rankMomentsByFts,
} from '#main/db-ops/moment-ranking.ts'
import { loadMomentVectors } from '#main/db-ops/moment-vectors.ts'
import { searchJournal } from '#main/search/search.ts'
import type { SearchOptions } from '#shared/search.ts'
import { type Measurement, median, medianTime } from './measurement.ts'

const MAX_BLOCK_MS = 50
const neverAborted = new AbortController().signal

export async function measureSearch(): Promise<Measurement[]> {
  const close = openTenYearJournal()
  try {
    return [...(await measureJournalSearch()), ...(await measureMomentSearch()), ...(await measureEmbedding())]
  } finally {
    close()
  }
}

async function measureJournalSearch(): Promise<Measurement[]> {
  const readAllEntries = getDatabase().prepare('select sum(length(cast(content as blob))) from entries')
  const searches: [what: string, options: SearchOptions, budget: number, baseline?: number][] = [
    ['recent items', { term: '' }, 5],
    ['recent conversations', { term: '', type: 'reflections' }, 5],
    ['a name', { term: 'Jonas' }, 50],
    ['a name, newest first', { term: 'Jonas', sort: 'newest' }, 50],
    ['common words, newest first', { term: 'an old friend', sort: 'newest' }, 150],
    ['a word that no entry contains', { term: 'xylophone' }, 120, medianTime(() => readAllEntries.get())],
  ]
  const measurements: Measurement[] = []
  for (const [what, options, budget, baseline] of searches) {
    const { ms } = await measureWithLongestTurn(() => searchJournal(options), 9)
    measurements.push({ what: `search: ${what}`, ms, budget, ...(baseline && { baseline }) })
  }
  return measurements
}

async function measureMomentSearch(): Promise<Measurement[]> {
  const loading = await measureWithLongestTurn(loadMomentVectors)
  const searching = await measureWithLongestTurn(() => findBestMoments('an old friend and an evening'), 9)
  return [
    { what: 'longest block while vectors are loaded', ms: loading.longestTurnMs, budget: MAX_BLOCK_MS },
    { what: 'find moments by words and meaning', ms: searching.ms, budget: 150 },
    { what: '  longest block of the main process', ms: searching.longestTurnMs, budget: MAX_BLOCK_MS },
  ]
}

/** Searches moments by words and by meaning, as the AI does when it answers a question about the journal. */
async function findBestMoments(query: string): Promise<void> {
  const moments = getMomentsInScope({})
  const byMeaning = await rankMomentsByEmbedding(embedText(query), moments)
  await nextTurn()
  const byWords = await rankMomentsByFts(query, moments)
  await nextTurn()
  const best = fuseMomentRankings(byMeaning, byWords).slice(0, 20)
  getMomentsByRowIds(Array.from(best, (index) => moments.rowIds[index] as number))
}

async function measureEmbedding(): Promise<Measurement[]> {
  getDatabase().exec("update moment_embeddings set model = 'another model'")
  const updating = await measureWithLongestTurn(() => ensureMissingMomentEmbeddings(neverAborted))
  const pendingMoments = await listMomentIdsToEmbed(neverAborted)
  const readTexts = () => void getMomentTextsToEmbed(pendingMoments.splice(0, 32))
  return [
    { what: 'longest block after a change of the model', ms: updating.longestTurnMs, budget: MAX_BLOCK_MS },
    { what: 'read the next texts to embed', ms: medianTime(readTexts), budget: 5 },
  ]
}

/**
 * Returns how long the work takes, and the longest time for which it blocks the event loop. Both are medians of several
 * runs, in milliseconds.
 */
async function measureWithLongestTurn(
  work: () => Promise<unknown>,
  runs = 1,
): Promise<{ ms: number; longestTurnMs: number }> {
  const times: number[] = []
  const longestTurns: number[] = []
  for (let run = 0; run < runs; run++) {
    const stopMeasuring = startMeasuringLongestTurn()
    const startedAt = performance.now()
    await work()
    times.push(performance.now() - startedAt)
    longestTurns.push(await stopMeasuring())
  }
  return { ms: median(times), longestTurnMs: median(longestTurns) }
}

/** Measures the longest turn of the event loop. The returned function ends the measurement and returns the time. */
function startMeasuringLongestTurn(): () => Promise<number> {
  let longestMs = 0
  let isStopped = false
  const watch = async () => {
    let turnStartedAt = performance.now()
    while (!isStopped) {
      await nextTurn()
      longestMs = Math.max(longestMs, performance.now() - turnStartedAt)
      turnStartedAt = performance.now()
    }
  }
  const watching = watch()
  return async () => {
    isStopped = true
    await watching
    return longestMs
  }
}
