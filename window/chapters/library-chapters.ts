/** The list of chapters in the library, with its order, filters and search. */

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

/** Returns an empty list if the month has no chapter. */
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

/** Returns the newest chapters first. */
export function sortChapters(chapters: LibraryChapter[]): LibraryChapter[] {
  return chapters.toSorted((a, b) => {
    return a.sortKey === b.sortKey ? compareStrings(a.id, b.id) : compareStrings(b.sortKey, a.sortKey)
  })
}

const compareStrings = (a: string, b: string) => (a < b ? -1 : 1)

export function filterChapters(chapters: LibraryChapter[], filter: ChapterFilter, query: string): LibraryChapter[] {
  const chaptersOfKind = chapters.filter(
    ({ kind }) => filter === 'all' || (filter === 'thread') === (kind === 'thread'),
  )
  if (!query.trim()) return chaptersOfKind
  const searchTerms = foldForSearch(query).trim().split(/\s+/)
  return chaptersOfKind.filter(({ kind, title, periodLabel }) => {
    const searchedText = foldForSearch(`${title} ${periodLabel} ${chapterKindLabels[kind]}`)
    return searchTerms.every((searchTerm) => searchedText.includes(searchTerm))
  })
}
