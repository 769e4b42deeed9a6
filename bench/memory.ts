import { openTenYearJournal } from '#dev/journal/ten-years.ts'
import { getDatabase } from '#main/db/connection.ts'
import { getEntrySchedulingInfos } from '#main/db-ops/entry-analysis.ts'
import {
  findMoments,
  getAllMoments,
  getMomentDatesByThreadIdInRange,
  getMomentDatesInRange,
  getMomentMonthCounts,
  getMomentsByIdsForGraph,
  getMomentsByThreadIdPage,
} from '#main/db-ops/moment-lists.ts'
import { softDeleteMoment } from '#main/db-ops/moments.ts'
import { getRandomMomentByThreadId, getRandomResurfaceMoment } from '#main/db-ops/resurfacing.ts'
import { findThreads, getThreadBrowseRows } from '#main/db-ops/thread-lists.ts'
import { getAllThreads, getThreadDetailById, softDeleteThread } from '#main/db-ops/threads.ts'
import { type Figure, time, timeWrite } from './figures.ts'

export function figures(): Figure[] {
  const close = openTenYearJournal()
  try {
    return [...lists(), ...deletions()]
  } finally {
    close()
  }
}

function lists(): Figure[] {
  const [longest] = threadsByLength()
  const allMoments = getDatabase().prepare<[], string>('select id from moments').pluck().all()
  const lastDay = getDatabase().prepare<[], string>('select max(date) from moments').pluck().get()
  const reads: Record<string, () => unknown> = {
    'a page of all moments': getAllMoments,
    'a page of a long thread': () => getMomentsByThreadIdPage(longest),
    'timeline of a long thread': () => getMomentDatesByThreadIdInRange(longest),
    'about a long thread': () => getThreadDetailById(longest),
    'moments for a calendar of ten years': () => getMomentDatesInRange('0000', '9999'),
    'moments for a map of ten years': () => getMomentsByIdsForGraph(allMoments),
    'moments by month': getMomentMonthCounts,
    'moments of the last days': () => findMoments({ limit: 50 }),
    'a moment by chance': getRandomResurfaceMoment,
    'a moment of a long thread by chance': () => getRandomMomentByThreadId(longest),
    'all threads': getAllThreads,
    'threads by name': () => findThreads({ query: 'garden' }),
  }
  return [
    ...Object.entries(reads).map(([what, read]) => ({ what, ms: time(() => void read()), budget: 50 })),
    { what: 'states of the calendar’s five months', ms: time(readFiveMonths), budget: 10 },
    { what: 'index of threads', ms: time(() => getThreadBrowseRows(new Date(`${lastDay}T12:00`))), budget: 150 },
  ]
}

function deletions(): Figure[] {
  const moments = getDatabase().prepare<[], string>('select id from moments order by random() limit 20').pluck().all()
  const threads = threadsByLength()
  return [
    { what: 'delete a moment', ms: timeWrite(() => softDeleteMoment(moments.pop() as string)), budget: 10 },
    { what: 'delete a short thread', ms: timeWrite(() => softDeleteThread(threads.pop() as string)), budget: 10 },
    {
      what: 'delete one of the longest threads',
      ms: timeWrite(() => softDeleteThread(threads.shift() as string)),
      budget: 300,
    },
  ]
}

function readFiveMonths(): void {
  const days = getDatabase()
    .prepare<[], string>('select entry_date from entries order by entry_date desc limit 153')
    .pluck()
    .all()
  const infoOf = getEntrySchedulingInfos(days)
  for (const day of days) infoOf(day)
}

function threadsByLength(): [string, ...string[]] {
  return getDatabase()
    .prepare<[], string>('select thread_id from relations group by thread_id order by count(*) desc')
    .pluck()
    .all() as [string, ...string[]]
}
