/*
 * Turns a list of months into a searchable page of chapter covers. Each month becomes a period
 * whose synthesis state is queried, and the states that yield a chapter are sorted, then filtered,
 * then cut to the number of covers to show. The filter and the search text belong to the caller
 * and change only through the callbacks, while the number of visible covers is kept here. A
 * message takes the place of the grid as long as no month has yielded a chapter.
 */
import { useEffect, useRef, useState } from 'react'
import type { MonthKey } from '#shared/day-key.ts'
import type { SynthesisPeriod, SynthesisQueueState } from '#shared/synthesis.ts'
import { useSynthesisStates } from '../data/chapters.ts'
import { PageContainer } from '../frame/page/page-container.tsx'
import { PageHeader } from '../frame/page/page-header.tsx'
import { EmptyListState, LoadingState } from '../memory/page-states.tsx'
import { Button } from '../ui/button.tsx'
import { FilterTabs } from '../ui/filter-tabs.tsx'
import { SearchField } from '../ui/search-field.tsx'
import { ChapterCoverCard } from './cover/cover-card.tsx'
import {
  type ChapterFilter,
  chapterFilterTabs,
  filterChapters,
  type LibraryChapter,
  sortChapters,
  toLibraryChapter,
} from './library-chapters.ts'

interface LibraryView {
  filter: ChapterFilter
  query: string
  onFilterChange: (filter: ChapterFilter) => void
  onSearchChange: (text: string) => void
  onOpen: (period: SynthesisPeriod) => void
}

interface ChapterLibraryProps extends LibraryView {
  /** The completed months that have moments. Only these months can have a chapter. */
  monthKeys: MonthKey[]
  isLoadingMonths: boolean
  queueState: SynthesisQueueState | undefined
}

/** The page that shows the covers of all chapters, or a message as long as there are none. */
export function ChapterLibrary({ monthKeys, isLoadingMonths, queueState, ...view }: ChapterLibraryProps) {
  const periods = monthKeys.map((key) => ({ kind: 'month', key }) as const)
  const states = useSynthesisStates(periods)
  // `states` is matched to `periods` by index, so both must keep the same order. A period without
  // a chapter becomes an empty array and drops out: of three months where only the second has one,
  // one chapter remains.
  const chapters = periods.flatMap((period, index) => toLibraryChapter(period, states[index]?.data) ?? [])
  const sortedChapters = sortChapters(chapters)
  // This only matters while there are no chapters. A running queue counts as loading, so that the
  // page does not call the library empty while work is still going on.
  const isLoading = isLoadingMonths || states.some((state) => state.isLoading) || queueState?.kind === 'running'

  return (
    <main className="h-full">
      <PageContainer contentClassName="flex flex-1 flex-col">
        <PageHeader title="Chapters" />
        {chapters.length > 0 && <ChapterLibraryGrid chapters={sortedChapters} {...view} />}
        {chapters.length === 0 && isLoading && <LoadingState>Preparing your chapters…</LoadingState>}
        {chapters.length === 0 && !isLoading && (
          <EmptyListState
            title="Your library is waiting"
            description="Your first Chapter will appear after a completed period is ready."
          />
        )}
      </PageContainer>
    </main>
  )
}

/**
 * The number of covers shown at first, and the number that each click on the button adds.
 */
const PAGE_SIZE = 24
const MAX_QUERY_LENGTH = 200

function ChapterLibraryGrid({
  chapters,
  filter,
  query,
  onFilterChange,
  onSearchChange,
  onOpen,
}: LibraryView & { chapters: LibraryChapter[] }) {
  // The search covers all chapters and the cut to `visibleCount` comes afterwards, so a match is
  // found even if its cover was not visible before.
  const matchingChapters = filterChapters(chapters, filter, query)
  // The key changes with the filter, the search text or the total number of chapters, and each of
  // these brings the list back to its first page.
  const [visibleCount, showMore] = useVisibleCount(`${filter} ${chapters.length} ${query}`)

  return (
    <>
      <div className="mt-4 flex flex-wrap items-center justify-between gap-3">
        <FilterTabs label="Filter chapters" filters={chapterFilterTabs} value={filter} onValueChange={onFilterChange} />
        <ChapterSearch query={query} onSearchChange={onSearchChange} />
      </div>
      {matchingChapters.length === 0 && <NoChaptersFound query={query} onClear={() => onSearchChange('')} />}
      <div className="mt-7 grid grid-cols-[repeat(auto-fill,minmax(220px,1fr))] gap-x-6 gap-y-9 empty:hidden">
        {matchingChapters.slice(0, visibleCount).map((chapter) => (
          <ChapterCoverCard key={chapter.id} chapter={chapter} onOpen={onOpen} />
        ))}
      </div>
      {matchingChapters.length > visibleCount && (
        <Button variant="outline" className="mt-10 self-center" onClick={showMore}>
          Show more chapters
        </Button>
      )}
    </>
  )
}

/** Returns how many chapters to show. When `listKey` changes, the number goes back to one page. */
function useVisibleCount(listKey: string): [count: number, showMore: () => void] {
  const [visible, setVisible] = useState({ listKey, count: PAGE_SIZE })
  // Setting state during rendering makes React render again at once, before the old count reaches
  // the screen. The condition ends the loop, because the second render finds equal keys. An effect
  // would first show the new list with the old count.
  if (visible.listKey !== listKey) setVisible({ listKey, count: PAGE_SIZE })
  // Each click builds on the count of the current render: 24, 48, 72. With 60 matches, the button
  // disappears after the second click, since 60 is not more than 72.
  return [visible.count, () => setVisible({ listKey, count: visible.count + PAGE_SIZE })]
}

/**
 * An uncontrolled search field. `query` comes from the URL, which changes a moment after the user types. A controlled
 * field would therefore lose the characters that were typed in the meantime.
 */
function ChapterSearch({ query, onSearchChange }: Pick<LibraryView, 'query' | 'onSearchChange'>) {
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    // While the user types, the field may be ahead of `query`, so a focused field is left alone.
    // Changes from elsewhere, such as a cleared search, are written once the focus is outside the
    // field.
    if (field.current && field.current !== document.activeElement) field.current.value = query
  }, [query])
  return (
    <SearchField
      ref={field}
      label="Search chapters"
      maxLength={MAX_QUERY_LENGTH}
      defaultValue={query}
      onChange={(event) => onSearchChange(event.target.value)}
    />
  )
}

function NoChaptersFound({ query, onClear }: { query: string; onClear: () => void }) {
  // This appears only if the library has chapters but none match. Without a search text, the
  // filter alone is the cause, so there is nothing to clear and the button is left out.
  return (
    <div className="mt-16 flex flex-col items-center gap-1 text-center text-ui text-ink-soft">
      <p className="font-book text-h3 text-ink">No chapters found.</p>
      <p>{query ? 'Try a different title or period.' : 'There are no chapters in this collection yet.'}</p>
      {query && (
        <Button variant="outline" className="mt-3" onClick={onClear}>
          Clear search
        </Button>
      )}
    </div>
  )
}
