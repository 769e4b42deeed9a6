import { getRouteApi, useNavigate } from '@tanstack/react-router'
import { isCompletedMonth } from '#shared/month-key.ts'
import { useSynthesisQueueState } from '../data/chapters.ts'
import { useMomentMonthCounts } from '../data/moments.ts'
import type { ChaptersSearch } from '../search-params.ts'
import { ChapterLibrary } from './chapter-library.tsx'
import { ChapterPage } from './chapter-page.tsx'

const chaptersRoute = getRouteApi('/_app/synthesis')

/** One chapter, or all of them. */
export function ChaptersPage() {
  const month = chaptersRoute.useSearch({ select: ({ period }) => period })
  // Drawn anew for each month, and so begins at its top.
  return month ? <ChapterPage key={month} month={month} /> : <Library />
}

function Library() {
  const { filter = 'all', q = '' } = chaptersRoute.useSearch()
  const navigate = useNavigate()
  const { data: months = [], isLoading } = useMomentMonthCounts()
  const { data: queueState } = useSynthesisQueueState()
  const monthKeys = months
    .map(({ monthKey }) => monthKey)
    .filter((month) => isCompletedMonth(month))
    .sort()
    .reverse()

  /** Typing leaves no steps in the history. */
  const show = (changes: ChaptersSearch, replace: boolean) =>
    void navigate({ to: '/synthesis', search: ({ filter, q }) => ({ filter, q, ...changes }), replace })
  return (
    <ChapterLibrary
      monthKeys={monthKeys}
      isLoadingMonths={isLoading}
      queueState={queueState}
      filter={filter}
      query={q}
      onFilterChange={(chosen) => show({ filter: chosen === 'all' ? undefined : chosen }, true)}
      onSearchChange={(text) => show({ q: text || undefined }, true)}
      onOpen={({ key }) => show({ period: key }, false)}
    />
  )
}
