import { useNavigate } from '@tanstack/react-router'
import { type ReactNode, useMemo, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import type { ThreadType } from '#shared/memory-vocabulary.ts'
import { sortThreadBrowseRows, type ThreadBrowseRow, threadDisplayName, useThreadBrowseList } from '../data/threads.ts'
import { PageContainer } from '../frame/page/page-container.tsx'
import { PageHeader } from '../frame/page/page-header.tsx'
import { Button } from '../ui/button.tsx'
import { Empty, EmptyAction, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '../ui/empty.tsx'
import { SearchField } from '../ui/search-field.tsx'
import { Tabs, TabsList, TabsTrigger } from '../ui/tabs.tsx'
import { GatheringState } from './gathering-state.tsx'
import { ThreadRow } from './thread-row.tsx'

/** Every thread of the journal, the most connected first. */
export function ThreadsPage() {
  const { data: threads = [], isPending } = useThreadBrowseList()
  if (isPending) {
    return (
      <Page>
        <GatheringState>Gathering your threads</GatheringState>
      </Page>
    )
  }
  return (
    <Page>
      <PageHeader title="Threads" />
      {threads.length > 0 ? <ThreadList threads={threads} /> : <NoThreads />}
    </Page>
  )
}

function Page({ children }: { children: ReactNode }) {
  return (
    <main className="h-full">
      <PageContainer contentClassName="flex flex-1 flex-col">{children}</PageContainer>
    </main>
  )
}

type ThreadFilter = ThreadType | 'ALL'

const threadTypeFilters: [ThreadFilter, string][] = [
  ['ALL', 'All'],
  ['RELATIONSHIP', 'Relationship'],
  ['WORK', 'Work'],
  ['HEALTH', 'Health'],
  ['INTEREST', 'Interest'],
]

const PAGE_SIZE = 24

function ThreadList({ threads }: { threads: ThreadBrowseRow[] }) {
  const [filter, setFilter] = useState<ThreadFilter>('ALL')
  const [search, setSearch] = useState('')
  const [shownCount, setShownCount] = useState(PAGE_SIZE)
  const sorted = useMemo(() => sortThreadBrowseRows(threads), [threads])
  const words = search.trim().toLocaleLowerCase()
  const found = sorted.filter((thread) => {
    return (filter === 'ALL' || thread.type === filter) && threadDisplayName(thread).toLocaleLowerCase().includes(words)
  })

  return (
    <>
      <div className="mt-5 flex flex-wrap items-center justify-between gap-3">
        <Tabs
          value={filter}
          onValueChange={(chosen: ThreadFilter) => {
            setFilter(chosen)
            setShownCount(PAGE_SIZE)
          }}
        >
          <TabsList aria-label="Filter threads" className="-ml-3">
            {threadTypeFilters.map(([type, label]) => (
              <TabsTrigger key={type} value={type}>
                {label}
              </TabsTrigger>
            ))}
          </TabsList>
        </Tabs>
        <SearchField
          label="Search threads"
          value={search}
          onChange={(event) => {
            setSearch(event.target.value)
            setShownCount(PAGE_SIZE)
          }}
        />
      </div>
      {found.length === 0 && (
        <p className="mt-16 text-center text-ui text-ink-soft">
          {words ? 'No threads match this search.' : 'No threads match this filter.'}
        </p>
      )}
      {found.length > 0 && (
        <ul aria-label="Threads" className="-mx-3 mt-4">
          {found.slice(0, shownCount).map((thread) => (
            <li key={thread.id}>
              <ThreadRow thread={thread} />
            </li>
          ))}
        </ul>
      )}
      {found.length > shownCount && (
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

function NoThreads() {
  const navigate = useNavigate()
  return (
    <div className="grid flex-1 place-items-center">
      <Empty>
        <EmptyHeader>
          <EmptyMedia>
            <img src="./illustrations/open-book.svg" alt="" />
          </EmptyMedia>
          <EmptyTitle>No threads yet</EmptyTitle>
          <EmptyDescription>Keep journaling and patterns will appear here.</EmptyDescription>
        </EmptyHeader>
        <EmptyAction>
          <Button onClick={() => void navigate({ to: '/journal', search: { date: toDayKey(new Date()) } })}>
            Start writing
          </Button>
        </EmptyAction>
      </Empty>
    </div>
  )
}
