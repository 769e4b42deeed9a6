/** What the library lists, and how it is found there. */

import type { MonthKey } from '#shared/day-key.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { type SynthesisPeriod, type SynthesisState, synthesisPeriodJobKey } from '#shared/synthesis.ts'
import { formatMonthKeyLong } from '../ui/day-format.ts'

type ChapterKind = 'month' | 'thread' | 'year'
export type ChapterFilter = 'all' | 'period' | 'thread'

export const chapterKindLabels: Record<ChapterKind, string> = { month: 'Monthly', thread: 'Thread', year: 'Annual' }

export const chapterFilterTabs: [ChapterFilter, string][] = [
  ['all', 'All'],
  ['period', 'Period'],
  ['thread', 'Threads'],
]

export interface LibraryChapter {
  id: string
  kind: ChapterKind
  title: string
  periodLabel: string
  sortKey: MonthKey
  period: SynthesisPeriod
}

/** Nothing while the month has no chapter. */
export function toLibraryChapter(period: SynthesisPeriod, state: SynthesisState | undefined): LibraryChapter[] {
  if (state?.kind !== 'ready' && state?.kind !== 'stale') return []
  return [
    {
      id: synthesisPeriodJobKey(period),
      kind: period.kind,
      title: state.synthesis.document.title,
      periodLabel: formatMonthKeyLong(period.key),
      sortKey: period.key,
      period,
    },
  ]
}

/** The newest first. */
export function sortChapters(chapters: LibraryChapter[]): LibraryChapter[] {
  return chapters.toSorted((a, b) => {
    return a.sortKey === b.sortKey ? compare(a.id, b.id) : compare(b.sortKey, a.sortKey)
  })
}

const compare = (a: string, b: string) => (a < b ? -1 : 1)

export function filterChapters(chapters: LibraryChapter[], filter: ChapterFilter, query: string): LibraryChapter[] {
  const ofKind = chapters.filter(({ kind }) => filter === 'all' || (filter === 'thread') === (kind === 'thread'))
  if (!query.trim()) return ofKind
  const words = foldForSearch(query).trim().split(/\s+/)
  return ofKind.filter(({ kind, title, periodLabel }) => {
    const text = foldForSearch(`${title} ${periodLabel} ${chapterKindLabels[kind]}`)
    return words.every((word) => text.includes(word))
  })
}
