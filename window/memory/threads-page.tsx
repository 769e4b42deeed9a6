import { type ReactNode, useMemo, useState } from 'react'
import { foldForSearch } from '#shared/highlight.ts'
import type { ThreadType } from '#shared/memory-vocabulary.ts'
import { sortThreadBrowseRows, type ThreadBrowseRow, threadDisplayName, useThreadBrowseList } from '../data/threads.ts'
import { PageContainer } from '../frame/page/page-container.tsx'
import { PageHeader } from '../frame/page/page-header.tsx'
import { Button } from '../ui/button.tsx'
import { FilterTabs } from '../ui/filter-tabs.tsx'
import { SearchField } from '../ui/search-field.tsx'
import { EmptyListState, LoadingState } from './page-states.tsx'
import { ThreadRow } from './thread-row.tsx'

/** Lists all threads of the journal. The threads with the most moments come first. */
export function ThreadsPage() {
  const { data: threads = [], isPending } = useThreadBrowseList()
  if (isPending) {
    return (
      <PageFrame>
        <LoadingState>Gathering your threads</LoadingState>
      </PageFrame>
    )
  }
  return (
    <PageFrame>
      <PageHeader title="Threads" />
      {threads.length > 0 ? (
        <ThreadList threads={threads} />
      ) : (
        <EmptyListState title="No threads yet" description="Keep journaling and patterns will appear here." />
      )}
    </PageFrame>
  )
}

function PageFrame({ children }: { children: ReactNode }) {
  return (
    <main className="h-full">
      <PageContainer contentClassName="flex flex-1 flex-col">{children}</PageContainer>
    </main>
  )
}

type ThreadFilter = ThreadType | 'ALL'

const threadTypeFilters: Record<ThreadFilter, string> = {
  ALL: 'All',
  RELATIONSHIP: 'Relationship',
  WORK: 'Work',
  HEALTH: 'Health',
  INTEREST: 'Interest',
}

/** The number of threads that are shown at first, and that each click on "Show more threads" adds. */
const PAGE_SIZE = 24

function ThreadList({ threads }: { threads: ThreadBrowseRow[] }) {
  const [filter, setFilter] = useState<ThreadFilter>('ALL')
  const [search, setSearch] = useState('')
  const [shownCount, setShownCount] = useState(PAGE_SIZE)
  const sortedThreads = useMemo(() => sortThreadBrowseRows(threads), [threads])
  const foldedSearch = foldForSearch(search.trim())
  const matchingThreads = sortedThreads.filter((thread) => {
    const hasChosenType = filter === 'ALL' || thread.type === filter
    return hasChosenType && foldForSearch(threadDisplayName(thread)).includes(foldedSearch)
  })

  return (
    <>
      <div className="mt-4 flex flex-wrap items-center justify-between gap-3">
        <FilterTabs
          label="Filter threads"
          filters={Object.entries(threadTypeFilters) as [ThreadFilter, string][]}
          value={filter}
          onValueChange={(newFilter) => {
            setFilter(newFilter)
            setShownCount(PAGE_SIZE)
          }}
        />
        <SearchField
          label="Search threads"
          value={search}
          onChange={(event) => {
            setSearch(event.target.value)
            setShownCount(PAGE_SIZE)
          }}
        />
      </div>
      {matchingThreads.length === 0 && (
        <p className="mt-16 text-center text-ui text-ink-soft">
          {foldedSearch ? 'No threads match this search.' : 'No threads match this filter.'}
        </p>
      )}
      {matchingThreads.length > 0 && (
        <ul aria-label="Threads" className="-mx-3 mt-4">
          {matchingThreads.slice(0, shownCount).map((thread) => (
            <li key={thread.id}>
              <ThreadRow thread={thread} />
            </li>
          ))}
        </ul>
      )}
      {matchingThreads.length > shownCount && (
        <Button
          variant="outline"
          className="mt-6 self-center"
          onClick={() => setShownCount((count) => count + PAGE_SIZE)}
        >
          Show more threads
        </Button>
      )}
    </>
  )
}
