import { skipToken, useMutation, useQuery } from '@tanstack/react-query'
import { type DayKey, parseDayKey } from '#shared/day-key.ts'
import { normalizeMomentSignificanceScore, type ThreadType, ThreadTypeEnum } from '#shared/memory-vocabulary.ts'
import type { ResurfacedMoment, ThreadTimelineMoment } from '#shared/moments.ts'
import type { ThreadBrowseRow as StoredBrowseRow, ThreadChange } from '#shared/threads.ts'
import type { EnabledOption } from './moments.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { momentsRepository, threadsRepository } from './repositories.ts'

export interface ThreadBrowseRow {
  id: string
  name: string | null
  type: ThreadType
  relationCount: number
  latestMentionAt: Date | null
  activity: StoredBrowseRow['activity']
}

export interface ThreadMentionDate {
  id: string
  name: string | null
  date: DayKey
  /** 0 to 1. */
  significanceScore: number | null
}

/** Null when the thread is gone. */
export function useThreadDetail(id: string | undefined) {
  return useQuery({
    ...queryPresets.localDetailQuery,
    queryKey: queryKeys.threads.byId(id ?? ''),
    queryFn: id ? () => threadsRepository.getDetailById(id) : skipToken,
    staleTime: 120_000,
  })
}

/** In no order that a reader would expect: see `sortThreadBrowseRows`. */
export function useThreadBrowseList() {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.list(),
    queryFn: () => threadsRepository.getBrowseRows(),
    staleTime: 120_000,
    // The cache can tell equal lists apart from new ones only without dates in them, so they come in here.
    select: toBrowseRows,
  })
}

function toBrowseRows(rows: StoredBrowseRow[]): ThreadBrowseRow[] {
  return rows.flatMap(({ id, name, type: storedType, relation_count, latest_mention_at, activity }) => {
    const type = parseThreadType(storedType)
    const latestMentionAt = parseMentionDate(latest_mention_at)
    return type ? [{ id, name, type, relationCount: relation_count, latestMentionAt, activity }] : []
  })
}

/** Every moment of the thread, with its summary. */
export function useThreadTimeline(threadId: string, enabled: boolean) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.timeline(threadId),
    queryFn: () => momentsRepository.getDatesByThreadIdInRange(threadId),
    enabled,
  })
}

/** One moment of the thread by chance, which stays like `useResurfacedMoment`. */
export function useThreadRandomMoment(threadId: string | undefined, { enabled = true }: EnabledOption = {}) {
  return useQuery<ResurfacedMoment | null>({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.randomRelatedMoment(threadId ?? ''),
    queryFn: threadId ? () => momentsRepository.getRandomByThreadId(threadId) : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
    enabled,
  })
}

/** On which days of a range the thread was written about. */
export function useThreadMentionDates(threadId: string | undefined, from: DayKey, to: DayKey) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.mentionDates(threadId ?? '', from, to),
    queryFn: threadId
      ? async () => toMentionDates(await momentsRepository.getDatesByThreadIdInRange(threadId, from, to))
      : skipToken,
    staleTime: 60_000,
  })
}

function toMentionDates(moments: ThreadTimelineMoment[]): ThreadMentionDate[] {
  return moments
    .filter(({ date }) => date)
    .map(({ id, name, date, significance_score, significance }) => ({
      id,
      name: name || null,
      date,
      significanceScore: normalizeMomentSignificanceScore(significance_score, significance),
    }))
}

export function useUpdateThread() {
  return useMutation({
    mutationFn: async ({ id, ...change }: { id: string } & ThreadChange) => {
      await threadsRepository.update(id, change)
      const thread = await threadsRepository.getById(id)
      if (!thread) throw new Error('Thread not found')
      const { name, type, summary, updated_at } = thread
      return { id, name, type, summary, description: summary, updated_at }
    },
  })
}

export function useDeleteThread() {
  return useMutation({
    mutationFn: async ({ id }: { id: string }) => {
      await threadsRepository.delete(id)
      return { id }
    },
  })
}

export function parseThreadType(value: string | null | undefined): ThreadType | null {
  return ThreadTypeEnum.safeParse(value?.toUpperCase()).data ?? null
}

export function threadDisplayName({ name }: { name?: string | null }): string {
  return name?.trim() || 'Untitled thread'
}

export function parseMentionDate(value: string | null | undefined): Date | null {
  if (!value?.includes('T')) return parseDayKey(value ?? undefined) ?? null
  const date = new Date(value)
  return Number.isNaN(date.getTime()) ? null : date
}

const byName = new Intl.Collator(undefined, { sensitivity: 'base' })

/** Those with most moments first, then those written about last. */
export function sortThreadBrowseRows(rows: ThreadBrowseRow[]): ThreadBrowseRow[] {
  const lastMention = (row: ThreadBrowseRow) => row.latestMentionAt?.getTime() ?? Number.NEGATIVE_INFINITY
  return rows.toSorted(
    (a, b) =>
      b.relationCount - a.relationCount ||
      compare(lastMention(b), lastMention(a)) ||
      byName.compare(threadDisplayName(a), threadDisplayName(b)),
  )
}

function compare(a: number, b: number): number {
  return a === b ? 0 : a < b ? -1 : 1
}
