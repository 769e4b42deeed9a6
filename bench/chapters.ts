import { openTenYearJournal } from '#dev/journal/ten-years.ts'
import { db } from '#main/db/connection.ts'
import { findMonthToWrite } from '#main/db-ops/chapter-months.ts'
import { getSynthesisState } from '#main/db-ops/chapters.ts'
import { getMomentDatesInRange } from '#main/db-ops/moment-lists.ts'
import { getAllRelations } from '#main/db-ops/relations.ts'
import { readMonthSources } from '#main/synthesis/month-sources.ts'
import type { MonthKey } from '#shared/day-key.ts'
import { getMonthDateBounds } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { type Figure, time } from './figures.ts'

export function figures(): Figure[] {
  const close = openTenYearJournal()
  try {
    const months = getToldMonths()
    const [latest] = months as [SynthesisPeriod]
    const { fromDate, toDate } = getMonthDateBounds(latest.key)
    const mapOfMonth = () => [getAllRelations(fromDate, toDate), getMomentDatesInRange(fromDate, toDate)]
    const library = () => months.map((month) => JSON.stringify(getSynthesisState(month)))
    const told = [
      { what: 'chapters of a whole library', ms: time(library), budget: 100 },
      { what: 'sources of the month to be written', ms: time(() => readMonthSources(latest)), budget: 20 },
      { what: 'relations and moments of a map', ms: time(mapOfMonth), budget: 5 },
      { what: 'find that no month is missing', ms: time(() => findMonthToWrite([], [])), budget: 10 },
    ]
    db().exec('delete from syntheses')
    return [
      ...told,
      { what: 'choose the next of ten years', ms: time(() => findMonthToWrite([], [])), budget: 10 },
      { what: 'state of a month without its chapter', ms: time(() => getSynthesisState(latest)), budget: 1 },
    ]
  } finally {
    close()
  }
}

/** The newest first. */
function getToldMonths(): SynthesisPeriod[] {
  return db()
    .prepare<[], MonthKey>('select period_key from syntheses order by period_key desc')
    .pluck()
    .all()
    .map((key) => ({ kind: 'month', key }))
}
