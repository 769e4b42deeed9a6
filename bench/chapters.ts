import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { getCurrentUserId, getDatabase } from '#main/db/connection.ts'
import { findNextChapterMonth } from '#main/db-ops/chapter-months.ts'
import { getSynthesisState } from '#main/db-ops/chapters.ts'
import { getMomentDatesInRange } from '#main/db-ops/moment-lists.ts'
import { getAllRelations } from '#main/db-ops/relations.ts'
import { generateSynthesis } from '#main/synthesis/generate-chapter.ts'
import { readMonthSources } from '#main/synthesis/month-sources.ts'
import { configureLogger } from '#services/logging/logger.ts'
import type { MonthKey } from '#shared/day-key.ts'
import { getMonthDateBounds } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { startAiService } from './ai-service.ts'
import { type Measurement, measureAsync, median, medianTime } from './measurement.ts'

export async function measureChapters(): Promise<Measurement[]> {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  const close = openTenYearJournal()
  try {
    const months = listMonthsWithChapter()
    return [
      ...measureReadingChapters(months),
      ...measureChoosingMonth(months),
      await measureWritingChapters(months.slice(0, 10)),
    ]
  } finally {
    close()
  }
}

function listMonthsWithChapter(): SynthesisPeriod[] {
  return getDatabase()
    .prepare<[], MonthKey>('select period_key from syntheses order by period_key desc')
    .pluck()
    .all()
    .map((key) => ({ kind: 'month', key }))
}

function measureReadingChapters(months: SynthesisPeriod[]): Measurement[] {
  const { fromDate, toDate } = getMonthDateBounds(months[0]?.key ?? '')
  const readMonthMap = () => [getAllRelations(fromDate, toDate), getMomentDatesInRange(fromDate, toDate)]
  const readAllChapters = () => months.map((month) => JSON.stringify(getSynthesisState(month)))
  return [
    { what: 'read the chapters of ten years', ms: medianTime(readAllChapters), budget: 100 },
    { what: 'read a month for its map', ms: medianTime(readMonthMap), budget: 5 },
  ]
}

/** Measures how long the program takes to find the next month that needs a chapter. Deletes all chapters. */
function measureChoosingMonth([latestMonth]: SynthesisPeriod[]): Measurement[] {
  const month = latestMonth as SynthesisPeriod
  const findMonth = () => findNextChapterMonth([], [])
  const timeWithAllChapters = medianTime(findMonth)
  getDatabase().exec('delete from syntheses')
  const timeWithoutChapters = medianTime(findMonth)
  return [
    { what: 'check for months without a chapter', ms: timeWithAllChapters, budget: 10 },
    { what: 'choose the next month to write', ms: timeWithoutChapters, budget: 10 },
    { what: 'read the state of a month without a chapter', ms: medianTime(() => getSynthesisState(month)), budget: 1 },
    { what: 'read the moments for a new chapter', ms: medianTime(() => readMonthSources(month)), budget: 20 },
  ]
}

async function measureWritingChapters(months: SynthesisPeriod[]): Promise<Measurement> {
  const service = await startAiService()
  const userId = getCurrentUserId() ?? ''
  const { signal } = new AbortController()
  const blockedTimes: number[] = []
  try {
    for (const period of months) {
      const write = () => generateSynthesis({ userId, period, accessToken: 'any', proxyUrl: service.url, signal })
      blockedTimes.push((await measureAsync(write)).blockedMs)
    }
  } finally {
    service.stop()
  }
  return { what: 'longest block while a chapter is written', ms: median(blockedTimes), budget: 50 }
}
