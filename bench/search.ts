/** What it takes to find something in ten years, and to keep it findable. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { vectorOf } from '#dev/ai-proxy/answers/embeddings.ts'
import { openTenYearJournal } from '#dev/journal/ten-years.ts'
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
import { type Figure, median, time } from './figures.ts'

const BACKGROUND_TURN = 50
const never = new AbortController().signal

export async function figures(): Promise<Figure[]> {
  const close = openTenYearJournal()
  try {
    return [...(await searchAll()), ...(await findMoments()), ...(await embedMoments())]
  } finally {
    close()
  }
}

async function searchAll(): Promise<Figure[]> {
  const readDays = getDatabase().prepare('select sum(length(cast(content as blob))) from entries')
  const searches: [what: string, options: SearchOptions, budget: number, bare?: number][] = [
    ['recent items', { term: '' }, 5],
    ['recent conversations', { term: '', type: 'reflections' }, 5],
    ['a name', { term: 'Jonas' }, 50],
    ['a name, newest first', { term: 'Jonas', sort: 'newest' }, 50],
    ['common words, newest first', { term: 'an old friend', sort: 'newest' }, 150],
    ['a word that only days could have', { term: 'xylophone' }, 120, time(() => readDays.get())],
  ]
  const figures = []
  for (const [what, options, budget, bare] of searches) {
    const times = []
    for (let run = 0; run < 9; run++) times.push((await longestTurn(() => searchJournal(options))).all)
    figures.push({ what: `search: ${what}`, ms: median(times), budget, ...(bare && { bare }) })
  }
  return figures
}

async function findMoments(): Promise<Figure[]> {
  const loading = await longestTurn(loadMomentVectors)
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
  for (let run = 0; run < 9; run++) searches.push(await longestTurn(search))
  return [
    { what: 'longest turn while vectors are read', ms: loading.turn, budget: BACKGROUND_TURN },
    { what: 'moments by words and meaning', ms: median(searches.map(({ all }) => all)), budget: 150 },
    { what: 'longest turn of that', ms: median(searches.map(({ turn }) => turn)), budget: BACKGROUND_TURN },
  ]
}

async function embedMoments(): Promise<Figure[]> {
  getDatabase().exec("update moment_embeddings set model = 'another model'")
  const renewing = await longestTurn(() => ensureMissingMomentEmbeddings(never))
  const waiting = await listMomentsToEmbed(never)
  return [
    { what: 'longest turn after a change of the model', ms: renewing.turn, budget: BACKGROUND_TURN },
    { what: 'next texts to embed', ms: time(() => void getTextsToEmbed(waiting.splice(0, 32))), budget: 5 },
  ]
}

/** How long a piece of work takes, and for how long it holds the event loop at most. */
async function longestTurn(work: () => Promise<unknown>): Promise<{ all: number; turn: number }> {
  let turn = 0
  let isDone = false
  let turnBegan = performance.now()
  const watch = async () => {
    while (!isDone) {
      await nextTurn()
      turn = Math.max(turn, performance.now() - turnBegan)
      turnBegan = performance.now()
    }
  }
  const began = performance.now()
  const watching = watch()
  await work()
  const all = performance.now() - began
  isDone = true
  await watching
  return { all, turn }
}
