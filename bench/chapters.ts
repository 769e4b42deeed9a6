import { openTenYearJournal } from '#dev/journal/ten-years.ts'
import { getCurrentUserId, getDatabase } from '#main/db/connection.ts'
import { findMonthToWrite } from '#main/db-ops/chapter-months.ts'
import { getSynthesisState } from '#main/db-ops/chapters.ts'
import { getMomentDatesInRange } from '#main/db-ops/moment-lists.ts'
import { getAllRelations } from '#main/db-ops/relations.ts'
import { generateSynthesis } from '#main/synthesis/generate-chapter.ts'
import { readMonthSources } from '#main/synthesis/month-sources.ts'
import { configureLogger } from '#services/logging/logger.ts'
import type { MonthKey } from '#shared/day-key.ts'
import { getMonthDateBounds } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { startService } from './ai-service.ts'
import { type Figure, median, time, watched } from './figures.ts'

export async function figures(): Promise<Figure[]> {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  const close = openTenYearJournal()
  try {
    const months = getToldMonths()
    return [...reading(months), ...choosing(months), await writing(months.slice(0, 10))]
  } finally {
    close()
  }
}

/** The newest first. */
function getToldMonths(): SynthesisPeriod[] {
  return getDatabase()
    .prepare<[], MonthKey>('select period_key from syntheses order by period_key desc')
    .pluck()
    .all()
    .map((key) => ({ kind: 'month', key }))
}

function reading(months: SynthesisPeriod[]): Figure[] {
  const { fromDate, toDate } = getMonthDateBounds(months[0]?.key ?? '')
  const mapOfMonth = () => [getAllRelations(fromDate, toDate), getMomentDatesInRange(fromDate, toDate)]
  const library = () => months.map((month) => JSON.stringify(getSynthesisState(month)))
  return [
    { what: 'chapters of a whole library', ms: time(library), budget: 100 },
    { what: 'relations and moments of a map', ms: time(mapOfMonth), budget: 5 },
  ]
}

function choosing([latest]: SynthesisPeriod[]): Figure[] {
  const choose = () => time(() => findMonthToWrite([], []))
  const month = latest as SynthesisPeriod
  const nothing = choose()
  getDatabase().exec('delete from syntheses')
  return [
    { what: 'find that no month is missing', ms: nothing, budget: 10 },
    { what: 'choose the next of ten years', ms: choose(), budget: 10 },
    { what: 'state of a month without its chapter', ms: time(() => getSynthesisState(month)), budget: 1 },
    { what: 'sources of the month to be written', ms: time(() => readMonthSources(month)), budget: 20 },
  ]
}

async function writing(months: SynthesisPeriod[]): Promise<Figure> {
  const service = await startService()
  const userId = getCurrentUserId() ?? ''
  const { signal } = new AbortController()
  const held: number[] = []
  try {
    for (const period of months) {
      const write = () => generateSynthesis({ userId, period, accessToken: 'any', proxyUrl: service.url, signal })
      held.push((await watched(write)).held)
    }
  } finally {
    service.stop()
  }
  return { what: 'writing a chapter holds the program for', ms: median(held), budget: 50 }
}
