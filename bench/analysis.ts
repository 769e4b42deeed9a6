import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { shortenCatalog } from '#main/analysis/thread-catalog-tokens.ts'
import { selectDiscoveryBatch } from '#main/analysis/thread-discovery.ts'
import { getDatabase } from '#main/db/connection.ts'
import { findDerivedJob } from '#main/db-ops/derived-analysis-jobs.ts'
import { createSchedulingInfoLookup } from '#main/db-ops/entry-analysis.ts'
import type { AnalysisCheckpoint } from '#main/db-ops/staged-analysis.ts'
import { getAnalysisThreadContext } from '#main/db-ops/thread-catalog.ts'
import { findThreadIdsWithDueProfile, readThreadProfileSource } from '#main/db-ops/thread-profiles.ts'
import { type Measurement, medianTime } from './measurement.ts'

export function measureAnalysis(): Measurement[] {
  const close = openTenYearJournal()
  try {
    return [...measureChecksAfterSave(), ...measureDuringAnalysis()]
  } finally {
    close()
  }
}

/** Measures two searches that the program makes after each save: for moments to enrich, and for images to match. */
function measureChecksAfterSave(): Measurement[] {
  const acceptAnyJob = () => true
  const findMoment = () => void findDerivedJob('enrichment', acceptAnyJob)
  const findImage = () => void findDerivedJob('image', acceptAnyJob)
  return [
    { what: 'check for moments to enrich', ms: medianTime(findMoment), budget: 0.5 },
    { what: 'check for images to match', ms: medianTime(findImage), budget: 0.5 },
  ]
}

function measureDuringAnalysis(): Measurement[] {
  const catalog = getAnalysisThreadContext()
  shortenCatalog(catalog) // not counted: the first call is slower
  const lastDays = readColumn('select entry_date from entries order by entry_date desc limit 42')
  const checkpoints = createPendingCheckpoints()
  const longestThreadId = removeSummaryOfLongestThread()

  const budget = 50
  const chooseBatch = () => void selectDiscoveryBatch(checkpoints, catalog, false)
  const readThread = () => void readThreadProfileSource(longestThreadId)
  const readStatus = () => void createSchedulingInfoLookup(lastDays)
  return [
    { what: 'read the thread catalog', ms: medianTime(getAnalysisThreadContext), budget },
    { what: 'count the tokens of the thread catalog', ms: medianTime(() => void shortenCatalog(catalog)), budget: 5 },
    { what: 'choose a batch for thread discovery', ms: medianTime(chooseBatch), budget },
    { what: 'find threads that need a new profile', ms: medianTime(findThreadIdsWithDueProfile), budget },
    { what: 'read a long thread for its profile', ms: medianTime(readThread), budget },
    { what: 'read the analysis status of six weeks', ms: medianTime(readStatus), budget },
  ]
}

const readColumn = (sql: string) => getDatabase().prepare<[], string>(sql).pluck().all()

/** Deletes the summary of the thread with the most moments, so that the thread needs a new profile. Returns its id. */
function removeSummaryOfLongestThread(): string {
  const [id = ''] = readColumn('select thread_id from relations group by thread_id order by count(*) desc limit 1')
  getDatabase().prepare('update threads set summary = null where id = ?').run(id)
  return id
}

/** Returns ten days whose moments have been extracted, but aren't linked to threads yet. */
function createPendingCheckpoints(): AnalysisCheckpoint[] {
  const entries = getDatabase()
    .prepare<[], { id: string; entry_date: string }>('select id, entry_date from entries where is_finished limit 10')
    .all()
  return entries.map(({ id: entryId, entry_date: date }) => ({
    entryId,
    date,
    attemptId: '',
    readyAt: 0,
    revision: '',
    content: '',
    discoveryDone: false,
    moments: getDatabase()
      .prepare<[string], AnalysisCheckpoint['moments'][number]>(`
        select id, name, summary, content as description, 'pending' as discovery_status, 'pending' as linking_status
        from moments where entry_id = ?`)
      .all(entryId),
  }))
}
