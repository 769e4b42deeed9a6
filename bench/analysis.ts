import { openTenYearJournal } from '#dev/journal/ten-years.ts'
import { outlineCatalog } from '#main/analysis/catalog-room.ts'
import { selectDiscoveryBatch } from '#main/analysis/thread-discovery.ts'
import { getDatabase } from '#main/db/connection.ts'
import { findDerivedJob } from '#main/db-ops/analysis-jobs.ts'
import { getEntrySchedulingInfos } from '#main/db-ops/entry-analysis.ts'
import type { AnalysisCheckpoint } from '#main/db-ops/staged-analysis.ts'
import { getAnalysisThreadContext } from '#main/db-ops/thread-catalog.ts'
import { findDueThreadProfiles, readThreadProfileSource } from '#main/db-ops/thread-profiles.ts'
import { type Figure, time } from './figures.ts'

export function figures(): Figure[] {
  const close = openTenYearJournal()
  try {
    return [...afterEachSave(), ...duringAnalysis()]
  } finally {
    close()
  }
}

function afterEachSave(): Figure[] {
  const never = () => true
  return [
    { what: 'find no moment to enrich', ms: time(() => void findDerivedJob('enrichment', never)), budget: 0.5 },
    { what: 'find no image to match', ms: time(() => void findDerivedJob('image', never)), budget: 0.5 },
  ]
}

function duringAnalysis(): Figure[] {
  const catalog = getAnalysisThreadContext()
  outlineCatalog(catalog)
  const days = getDatabase()
    .prepare<[], string>('select entry_date from entries order by entry_date desc limit 42')
    .pluck()
    .all()
  const [longest = ''] = getDatabase()
    .prepare<[], string>('select thread_id from relations group by thread_id order by count(*) desc limit 1')
    .pluck()
    .all()
  const ready = readyDays()
  getDatabase().prepare('update threads set summary = null where id = ?').run(longest) // as a corrected day leaves it
  return [
    { what: 'read the thread catalog', ms: time(() => void getAnalysisThreadContext()), budget: 50 },
    { what: 'tokens of the thread catalog', ms: time(() => void outlineCatalog(catalog)), budget: 5 },
    { what: 'choose a batch', ms: time(() => void selectDiscoveryBatch(ready, catalog, false)), budget: 50 },
    { what: 'find the profiles that are due', ms: time(() => void findDueThreadProfiles()), budget: 50 },
    { what: 'read a long thread for its profile', ms: time(() => void readThreadProfileSource(longest)), budget: 50 },
    { what: 'where six weeks of days stand', ms: time(() => void getEntrySchedulingInfos(days)), budget: 50 },
  ]
}

/** Ten days as their extraction leaves them. */
function readyDays(): AnalysisCheckpoint[] {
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
