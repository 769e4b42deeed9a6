/*
 * Times the queries and deletions of moments and threads in a ten-year journal. All reads come
 * first, because the deletions change the same open journal. The reads use the thread with the
 * most relations as their hard case. The deletions take their ids from lists that are loaded
 * beforehand, so that looking up an id isn't part of the measured time.
 */
import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { getDatabase } from '#main/db/connection.ts'
import { createSchedulingInfoLookup } from '#main/db-ops/entry-analysis.ts'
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
import { getRandomMomentByThreadId, getRandomResurfaceMoment } from '#main/db-ops/random-moments.ts'
import { findThreads, getThreadBrowseRows } from '#main/db-ops/thread-lists.ts'
import { getAllThreads, getThreadDetailById, softDeleteThread } from '#main/db-ops/threads.ts'
import { type Measurement, medianTime, medianWriteTime } from './measurement.ts'

export function measureMomentsAndThreads(): Measurement[] {
  const close = openTenYearJournal()
  try {
    return [...measureReads(), ...measureDeletions()]
  } finally {
    close()
  }
}

function measureReads(): Measurement[] {
  const [longestThreadId] = listThreadIdsByMomentCount()
  const allMoments = getDatabase().prepare<[], string>('select id from moments').pluck().all()
  // The newest moment's date stands for today further down, so the result doesn't depend on the
  // day on which the benchmark runs. Without a time zone, `T12:00` means noon in local time.
  const lastDay = getDatabase().prepare<[], string>('select max(date) from moments').pluck().get()
  const readsByName: Record<string, () => unknown> = {
    'a page of all moments': getAllMoments,
    'a page of a long thread': () => getMomentsByThreadIdPage(longestThreadId),
    'timeline of a long thread': () => getMomentDatesByThreadIdInRange(longestThreadId),
    'details of a long thread': () => getThreadDetailById(longestThreadId),
    'moments for a calendar of ten years': () => getMomentDatesInRange('0000', '9999'),
    'moments for a map of ten years': () => getMomentsByIdsForGraph(allMoments),
    'moments by month': getMomentMonthCounts,
    'moments of the last days': () => findMoments({ limit: 50 }),
    'a random moment': getRandomResurfaceMoment,
    'a random moment of a long thread': () => getRandomMomentByThreadId(longestThreadId),
    'all threads': getAllThreads,
    'threads by name': () => findThreads({ query: 'garden' }),
  }
  return [
    ...Object.entries(readsByName).map(([what, read]) => ({ what, ms: medianTime(() => void read()), budget: 50 })),
    { what: 'analysis status of five months', ms: medianTime(readFiveMonths), budget: 10 },
    {
      what: 'threads with their activity',
      ms: medianTime(() => getThreadBrowseRows(new Date(`${lastDay}T12:00`))),
      budget: 150,
    },
  ]
}

function measureDeletions(): Measurement[] {
  // Each run uses up one id, and `medianWriteTime` makes 15 runs by default, so 20 ids leave 5
  // over.
  const momentIds = getDatabase().prepare<[], string>('select id from moments order by random() limit 20').pluck().all()
  // Both thread measurements take from this one list, short threads from its end and long ones
  // from its start. With 15 runs each, it must hold at least 30 threads, or an id would be
  // undefined.
  const threadIds = listThreadIdsByMomentCount()
  const deleteMoment = () => softDeleteMoment(momentIds.pop() as string)
  const deleteShortestThread = () => softDeleteThread(threadIds.pop() as string)
  const deleteLongestThread = () => softDeleteThread(threadIds.shift() as string)
  return [
    { what: 'delete a moment', ms: medianWriteTime(deleteMoment), budget: 10 },
    { what: 'delete a short thread', ms: medianWriteTime(deleteShortestThread), budget: 10 },
    { what: 'delete one of the longest threads', ms: medianWriteTime(deleteLongestThread), budget: 300 },
  ]
}

/**
 * 153 days are five months such as 31 + 30 + 31 + 30 + 31. The lookup is created once for the
 * whole list and then asked for each day, and the query for the days counts towards the time too.
 */
function readFiveMonths(): void {
  const days = getDatabase()
    .prepare<[], string>('select entry_date from entries order by entry_date desc limit 153')
    .pluck()
    .all()
  const getInfo = createSchedulingInfoLookup(days)
  for (const day of days) getInfo(day)
}

function listThreadIdsByMomentCount(): [string, ...string[]] {
  const ids = getDatabase()
    .prepare<[], string>('select thread_id from relations group by thread_id order by count(*) desc')
    .pluck()
    .all()
  // The cast promises at least one id, which holds only if the journal has relations.
  return ids as [string, ...string[]]
}
