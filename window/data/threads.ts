import { skipToken, useMutation, useQuery } from '@tanstack/react-query'
import { type DayKey, parseDayKey } from '#shared/day-key.ts'
import { normalizeMomentSignificanceScore, type ThreadType, ThreadTypeEnum } from '#shared/memory-vocabulary.ts'
import type { ResurfacedMoment } from '#shared/moments.ts'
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
  /** From 0 to 1. */
  significanceScore: number | null
}

/** Reads a thread with its details. The data is null if the thread doesn't exist. */
export function useThreadDetail(id: string | undefined) {
  return useQuery({
    ...queryPresets.localDetailQuery,
    queryKey: queryKeys.threads.byId(id ?? ''),
    queryFn: id ? () => threadsRepository.getDetailById(id) : skipToken,
    staleTime: 120_000,
  })
}

/** Reads all threads. They aren't sorted yet: see `sortThreadBrowseRows`. */
export function useThreadBrowseList() {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.list(),
    queryFn: () => threadsRepository.getBrowseRows(),
    staleTime: 120_000,
    // Dates are parsed here and not in `queryFn`: TanStack Query can't compare `Date` objects, so it would treat the
    // list as changed after each read.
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

/** Reads all moments of the thread, with their summaries. */
export function useThreadTimeline(threadId: string, enabled: boolean) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.timeline(threadId),
    queryFn: () => momentsRepository.getDatesByThreadIdInRange(threadId),
    enabled,
  })
}

/**
 * Reads a random moment of the thread. Another one is chosen when this one is changed or deleted or leaves the thread,
 * or when `refetch` is called.
 */
export function useThreadRandomMoment(threadId: string | undefined, { enabled = true }: EnabledOption = {}) {
  return useQuery<ResurfacedMoment | null>({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.randomRelatedMoment(threadId ?? ''),
    queryFn: threadId ? () => momentsRepository.getRandomByThreadId(threadId) : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
    enabled,
  })
}

/** Reads the moments that mention the thread and whose date is between `from` and `to`. */
export function useThreadMentionDates(threadId: string | undefined, from: DayKey, to: DayKey) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.mentionDates(threadId ?? '', from, to),
    queryFn: threadId ? () => fetchMentionDates(threadId, from, to) : skipToken,
    staleTime: 60_000,
  })
}

async function fetchMentionDates(threadId: string, from: DayKey, to: DayKey): Promise<ThreadMentionDate[]> {
  const moments = await momentsRepository.getDatesByThreadIdInRange(threadId, from, to)
  const momentsWithDate = moments.filter(({ date }) => date)
  return momentsWithDate.map(({ id, name, date, significance_score, significance }) => ({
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

/** Parses a day or an ISO timestamp. Returns null for any other text. */
export function parseMentionDate(value: string | null | undefined): Date | null {
  if (!value) return null
  const isTimestamp = value.includes('T')
  if (!isTimestamp) return parseDayKey(value) ?? null
  const date = new Date(value)
  return Number.isNaN(date.getTime()) ? null : date
}

const nameCollator = new Intl.Collator(undefined, { sensitivity: 'base' })

/** Sorts the threads with the most moments first, then by the latest mention, then by name. */
export function sortThreadBrowseRows(rows: ThreadBrowseRow[]): ThreadBrowseRow[] {
  const latestMentionTime = (row: ThreadBrowseRow) => row.latestMentionAt?.getTime() ?? Number.NEGATIVE_INFINITY
  return rows.toSorted(
    (a, b) =>
      b.relationCount - a.relationCount ||
      compareNumbers(latestMentionTime(b), latestMentionTime(a)) ||
      nameCollator.compare(threadDisplayName(a), threadDisplayName(b)),
  )
}

/** Compares two numbers for sorting. Subtracting them would give NaN if both are infinite. */
function compareNumbers(a: number, b: number): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}
