import { getRouteApi, useNavigate } from '@tanstack/react-router'
import { isCompletedMonth } from '#shared/month-key.ts'
import { useSynthesisQueueState } from '../data/chapters.ts'
import { useMomentMonthCounts } from '../data/moments.ts'
import type { ChaptersSearch } from '../search-params.ts'
import { ChapterLibrary } from './chapter-library.tsx'
import { ChapterPage } from './chapter-page.tsx'

const chaptersRoute = getRouteApi('/_app/synthesis')

export function ChaptersPage() {
  const month = chaptersRoute.useSearch({ select: ({ period }) => period })
  // The key makes React create a new page for each month. Otherwise, a month would keep the scroll position of the
  // previous one.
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

  /**
   * Changes the search parameters in the URL. `replace` adds no entry to the history, so that "Back" doesn't undo a
   * search letter by letter.
   */
  const updateSearch = (changes: ChaptersSearch, replace: boolean) =>
    void navigate({ to: '/synthesis', search: ({ filter, q }) => ({ filter, q, ...changes }), replace })
  return (
    <ChapterLibrary
      monthKeys={monthKeys}
      isLoadingMonths={isLoading}
      queueState={queueState}
      filter={filter}
      query={q}
      onFilterChange={(chosenFilter) =>
        updateSearch({ filter: chosenFilter === 'all' ? undefined : chosenFilter }, true)
      }
      onSearchChange={(text) => updateSearch({ q: text || undefined }, true)}
      onOpen={({ key }) => updateSearch({ period: key }, false)}
    />
  )
}
