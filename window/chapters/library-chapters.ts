/** The list of chapters in the library, with its order, filters and search. */

import type { MonthKey } from '#shared/day-key.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { type SynthesisPeriod, type SynthesisState, synthesisPeriodJobKey } from '#shared/synthesis.ts'
import { formatMonthKeyLong } from '../ui/day-format.ts'

type ChapterKind = 'month' | 'thread' | 'year'
/**
 * "period" stands for months and years together, so a filter isn't the same as a `ChapterKind`.
 */
export type ChapterFilter = 'all' | 'period' | 'thread'

/**
 * These labels are also part of the text that `filterChapters` searches, so changing one changes
 * which queries find a chapter.
 */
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

/** Returns what the library shows of a month's chapter, or undefined if the month has no chapter. */
export function toLibraryChapter(
  period: SynthesisPeriod,
  state: SynthesisState | undefined,
): LibraryChapter | undefined {
  // A stale chapter still has a document, so it stays in the list. Other states, and a missing
  // state, give undefined.
  const hasChapter = state?.kind === 'ready' || state?.kind === 'stale'
  if (!hasChapter) return undefined
  return {
    id: synthesisPeriodJobKey(period),
    kind: period.kind,
    title: state.synthesis.document.title,
    periodLabel: formatMonthKeyLong(period.key),
    sortKey: period.key,
    period,
  }
}

/** Sorts the chapters from the newest to the oldest. */
export function sortChapters(chapters: LibraryChapter[]): LibraryChapter[] {
  // `toSorted` returns a new array and leaves the caller's array unchanged.
  return chapters.toSorted((a, b) => {
    if (a.sortKey !== b.sortKey) return a.sortKey > b.sortKey ? -1 : 1
    // Chapters with the same month are ordered by id, so their order doesn't depend on the order
    // of the input.
    return a.id < b.id ? -1 : 1
  })
}

export function filterChapters(chapters: LibraryChapter[], filter: ChapterFilter, query: string): LibraryChapter[] {
  const filteredChapters = chapters.filter(({ kind }) => matchesFilter(kind, filter))
  if (!query.trim()) return filteredChapters

  // Each term must occur somewhere, in any order and also inside a word. One term can match the
  // title and another the kind. The query and the text are folded in the same way, because
  // otherwise they would not be comparable.
  const searchTerms = foldForSearch(query).trim().split(/\s+/)
  return filteredChapters.filter(({ kind, title, periodLabel }) => {
    const searchableText = foldForSearch(`${title} ${periodLabel} ${chapterKindLabels[kind]}`)
    return searchTerms.every((searchTerm) => searchableText.includes(searchTerm))
  })
}

function matchesFilter(kind: ChapterKind, filter: ChapterFilter): boolean {
  if (filter === 'all') return true
  const isThreadChapter = kind === 'thread'
  // Whatever is not a thread counts as a period, so a new kind would appear under "period" without
  // a change here.
  return filter === 'thread' ? isThreadChapter : !isThreadChapter
}
