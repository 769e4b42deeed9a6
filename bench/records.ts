import { openTenYearJournal } from '#dev/journal/ten-years.ts'
import { getDatabase } from '#main/db/connection.ts'
import {
  getEntriesImagePreviewsInRange,
  getEntriesMetadataInRange,
  getEntryByDate,
  getStaleDraftEntries,
  markEntryFinished,
  resetEntryAnalysis,
  softDeleteEntry,
  upsertEntry,
} from '#main/db-ops/entries.ts'
import { getPendingAutoAnalysisEntries } from '#main/db-ops/entry-analysis.ts'
import { getPinnedItems } from '#main/db-ops/pinned.ts'
import { nextWriteTime } from '#main/db-ops/records.ts'
import { type Figure, time, timeWrite } from './figures.ts'

export function figures(): Figure[] {
  const close = openTenYearJournal()
  try {
    return [...lists(), ...writes()]
  } finally {
    close()
  }
}

function lists(): Figure[] {
  const all = ['0000', '9999'] as const
  const budget = 50
  return [
    { what: 'list all days', ms: time(() => getEntriesMetadataInRange(...all)), budget },
    { what: 'list the images of a year', ms: time(() => getEntriesImagePreviewsInRange('2020', '2021')), budget },
    { what: 'list stale drafts', ms: time(() => getStaleDraftEntries('9999', '9999')), budget },
    { what: 'list entries that wait for analysis', ms: time(getPendingAutoAnalysisEntries), budget },
    { what: 'list pins', ms: time(getPinnedItems), budget },
  ]
}

function writes(): Figure[] {
  const draft = getEntriesMetadataInRange('0000', '9999').find((entry) => !entry.is_finished)
  const entry = getEntryByDate(draft?.entry_date ?? '')
  if (!entry) throw new Error('The journal has no draft')
  const { id, entry_date, content } = entry
  const save = getDatabase().prepare('update entries set content = ?, updated_at = ? where id = ?')

  const analysed = getDatabase()
    .prepare<[], string>("select entry_id from entry_analysis where status = 'done' order by random()")
    .pluck()
    .all()
  const next = () => analysed.pop() as string
  return [
    { what: 'find the time of a write', ms: time(nextWriteTime), budget: 1 },
    {
      what: "save a day's text",
      ms: timeWrite(() => upsertEntry({ entry_date, content })),
      budget: 5,
      bare: time(() => save.run(content, nextWriteTime(), id)),
    },
    { what: 'finish a day', ms: timeWrite(() => markEntryFinished(next())), budget: 5 },
    { what: 'reopen an analysed day', ms: timeWrite(() => resetEntryAnalysis(next())), budget: 10 },
    { what: 'delete an analysed day', ms: timeWrite(() => softDeleteEntry(next())), budget: 10 },
  ]
}
