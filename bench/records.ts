/*
 * Times the lists and the writes of journal entries in a ten-year journal. The lists run before
 * the writes, since the writes finish, reopen and delete entries in the same open journal. Saving
 * is measured on one draft, which is written again in every run, while the other writes use up a
 * fresh analysed entry per run.
 */
import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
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
import { type Measurement, medianTime, medianWriteTime } from './measurement.ts'

export function measureEntries(): Measurement[] {
  const close = openTenYearJournal()
  try {
    return [...measureLists(), ...measureWrites()]
  } finally {
    close()
  }
}

function measureLists(): Measurement[] {
  // As text, these bounds sort before and after any date with a four-digit year. `as const` makes
  // them a pair that can be spread into two parameters.
  const allDays = ['0000', '9999'] as const
  const budget = 50
  return [
    { what: 'list all days', ms: medianTime(() => getEntriesMetadataInRange(...allDays)), budget },
    { what: 'list the images of a year', ms: medianTime(() => getEntriesImagePreviewsInRange('2020', '2021')), budget },
    { what: 'list stale drafts', ms: medianTime(() => getStaleDraftEntries('9999', '9999')), budget },
    { what: 'list entries that must be analysed', ms: medianTime(getPendingAutoAnalysisEntries), budget },
    { what: 'list pins', ms: medianTime(getPinnedItems), budget },
  ]
}

function measureWrites(): Measurement[] {
  const draft = getEntriesMetadataInRange('0000', '9999').find((entry) => !entry.is_finished)
  const entry = getEntryByDate(draft?.entry_date ?? '')
  if (!entry) throw new Error('The journal has no draft')
  const { id, entry_date, content } = entry
  // The baseline for saving: a single prepared update of the same entry with the same text.
  const save = getDatabase().prepare('update entries set content = ?, updated_at = ? where id = ?')

  const analysedIds = getDatabase()
    .prepare<[], string>("select entry_id from entry_analysis where status = 'done' order by random()")
    .pluck()
    .all()
  // Three measurements share this list and make 15 runs each, so they need 45 analysed entries.
  // Because `pop` removes the id, no run gets an entry that an earlier one has already finished,
  // reopened or deleted.
  const takeAnalysedDay = () => analysedIds.pop() as string
  return [
    { what: 'get the time for a write', ms: medianTime(nextWriteTime), budget: 1 },
    {
      what: "save a day's text",
      ms: medianWriteTime(() => upsertEntry({ entry_date, content })),
      budget: 5,
      baseline: medianTime(() => save.run(content, nextWriteTime(), id)),
    },
    { what: 'finish a day', ms: medianWriteTime(() => markEntryFinished(takeAnalysedDay())), budget: 5 },
    { what: 'reopen an analysed day', ms: medianWriteTime(() => resetEntryAnalysis(takeAnalysedDay())), budget: 10 },
    { what: 'delete an analysed day', ms: medianWriteTime(() => softDeleteEntry(takeAnalysedDay())), budget: 10 },
  ]
}
