/*
 * Gathers the material from which a month's chapter is written. A first query picks the moments,
 * and their ids then drive one query for images and one for threads. The rows of both are matched
 * back to their moments in memory by `momentId`, so the number of queries doesn't grow with the
 * number of moments.
 */
import type { DayKey } from '#shared/day-key.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { getMonthDateBounds } from '#shared/month-key.ts'
import type { ChapterImageCandidate, SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { getChapterImagesForMoments } from './chapter-images.ts'

/** What the model is told about a moment when it writes a chapter. */
export interface SynthesisMomentSource {
  id: string
  entryId: string
  name: string | null
  summary: string | null
  /** Markdown without links to threads. */
  content: string | null
  date: DayKey
  /**
   * Comes from the moment's own row, so a change to its thread shows up in the thread's
   * `updatedAt` instead.
   */
  updatedAt: string
  threads: SynthesisThreadSource[]
  images: ChapterImageCandidate[]
}

export interface SynthesisThreadSource {
  id: string
  name: string | null
  summary: string | null
  updatedAt: string
}

/** Returns all moments of the month's analysed days, in the order of the days. */
export function getSynthesisMomentSources({ key }: SynthesisPeriod): SynthesisMomentSource[] {
  // `between` includes both bounds: for "2026-02" the last day that counts is 2026-02-28.
  const { fromDate, toDate } = getMonthDateBounds(key)
  const moments = getDatabase()
    .prepare<[string, string], Omit<SynthesisMomentSource, 'threads' | 'images'>>(`
      select moments.id, moments.entry_id as entryId, name, summary, moments.content, date,
        moments.updated_at as updatedAt
      from moments
      join entries on entries.id = moments.entry_id and entries.deleted_at is null and is_finished
      join entry_analysis
        on entry_analysis.entry_id = entries.id and entry_analysis.deleted_at is null and status = 'done'
      where date between ? and ? and moments.deleted_at is null
      order by date, moments.id`)
    .all(fromDate, toDate)
  const ids = moments.map(({ id }) => id)
  const images = getChapterImagesForMoments(ids, key)
  const threads = getThreadsOfMoments(ids)
  // Null or empty content is passed on unchanged. Moments without threads or images get empty
  // arrays. `momentId` is removed from the threads but stays on the images.
  return moments.map((moment) => ({
    ...moment,
    content: moment.content && stripMomentThreadLinksFromMarkdown(moment.content),
    threads: threads.filter(({ momentId }) => momentId === moment.id).map(({ momentId: _, ...thread }) => thread),
    images: images.filter(({ momentId }) => momentId === moment.id),
  }))
}

/**
 * `distinct` keeps a thread from appearing twice when several relations link it to the same
 * moment. A thread of two moments is returned once for each.
 */
function getThreadsOfMoments(momentIds: string[]): (SynthesisThreadSource & { momentId: string })[] {
  return getDatabase()
    .prepare<[string], SynthesisThreadSource & { momentId: string }>(`
      select distinct moment_id as momentId, threads.id, name, summary, threads.updated_at as updatedAt from relations
      join threads on threads.id = thread_id and threads.deleted_at is null
      where moment_id in (select value from json_each(?)) and relations.deleted_at is null
      order by moment_id, threads.id`)
    .all(JSON.stringify(momentIds))
}
