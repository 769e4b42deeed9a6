/** Finds anything in the journal, from anywhere in it. */

import { useNavigate } from '@tanstack/react-router'
import { type KeyboardEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { SearchOptions } from '#shared/search.ts'
import { type SourceKind, sourceKindIcons } from '../../chat/source-links.tsx'
import { resolveSearchState, useGlobalSearch } from '../../data/search.ts'
import { Command, CommandGroup, CommandInput, CommandList } from '../../ui/command.tsx'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialog.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { Tabs, TabsList, TabsTrigger } from '../../ui/tabs.tsx'
import { useDetailPeekNavigation } from '../peek/peek-navigation.tsx'
import { formatDateLabel, type SearchResultItem, toSearchResultItem } from './search-result-item.ts'
import { rowValue, SearchResultRow } from './search-result-row.tsx'
import { SearchStatus } from './search-status.tsx'
import { useInfiniteScrollSentinel } from './use-infinite-scroll-sentinel.ts'

const DEBOUNCE_MS = 180

export interface SearchTypeTab {
  value: NonNullable<SearchOptions['type']>
  label: string
  kind?: SourceKind
}

const ALL: SearchTypeTab = { value: 'all', label: 'All' }
const searchTypeTabs: SearchTypeTab[] = [
  ALL,
  { value: 'moments', label: 'Moments', kind: 'moment' },
  { value: 'threads', label: 'Threads', kind: 'thread' },
  { value: 'entries', label: 'Entries', kind: 'entry' },
  { value: 'reflections', label: 'Chats', kind: 'reflection' },
]

interface SearchDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

export function SearchDialog({ open, onOpenChange }: SearchDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        unstyled
        showCloseButton={false}
        className="fixed inset-0 z-50 m-auto flex h-[min(37.5rem,calc(100vh-4rem))] w-[min(45rem,calc(100vw-4rem))] flex-col overflow-hidden rounded-sheet bg-raised text-ui text-ink shadow-dialog outline-none"
      >
        <DialogTitle className="sr-only">Search your journal</DialogTitle>
        <Search open={open} onOpenChange={onOpenChange} />
      </DialogContent>
    </Dialog>
  )
}

/** Lives as long as the dialog shows, so that each search begins afresh. */
function Search({ open, onOpenChange }: SearchDialogProps) {
  const field = useRef<HTMLInputElement>(null)
  // At once, but after the dialog has noted who gets the focus back: an `autoFocus` would come before that.
  useEffect(() => queueMicrotask(() => field.current?.focus()), [])
  const [query, setQuery] = useState('')
  const [tab, setTab] = useState(ALL)
  const search = resolveSearchState({ query, debounced: useDebounced(query.trim()), searchType: tab.value, open })
  const { hasInput, searchTerm, isTooShortQuery, isWaitingForDebounce, resolvedSort, enabled } = search
  const found = useGlobalSearch(searchTerm, { type: tab.value, sort: resolvedSort, enabled })
  const openResult = useOpenResult(onOpenChange)
  const sentinel = useInfiniteScrollSentinel(found)

  const pages = found.data?.pages
  const items = useMemo(() => pages?.flatMap(({ results }) => results.map(toSearchResultItem)) ?? [], [pages])
  const isLoading = !isTooShortQuery && (isWaitingForDebounce || found.isLoading)
  const hasResults = enabled && !isLoading && items.length > 0
  const first = hasResults && items[0] ? rowValue(items[0]) : ''

  // By itself the mark would follow the item that had it into the new results.
  const [marked, setMarked] = useState('')
  useEffect(() => setMarked(first), [tab, searchTerm, first])

  return (
    <Command
      label="Search your journal"
      shouldFilter={false}
      loop
      value={marked}
      onValueChange={setMarked}
      className="flex-1"
    >
      <CommandInput
        ref={field}
        size="lg"
        value={query}
        onValueChange={setQuery}
        placeholder="Search your journal…"
        aria-label="Search entries, moments, threads, and chats"
      />
      <Tabs
        value={tab.value}
        onValueChange={(value) => setTab(searchTypeTabs.find((option) => option.value === value) ?? ALL)}
        onKeyDown={keepFromList}
        className="shrink-0 border-b border-line px-4 pb-3"
      >
        <TabsList activateOnFocus aria-label="Search result type">
          {searchTypeTabs.map(({ value, label, kind }) => {
            const Icon = kind && sourceKindIcons[kind]
            return (
              <TabsTrigger key={value} value={value}>
                {Icon && <Icon className="size-3.5" />}
                {label}
              </TabsTrigger>
            )
          })}
        </TabsList>
      </Tabs>
      <CommandList
        label={hasInput ? 'Search results' : 'Recent journal items'}
        aria-busy={isLoading}
        className={
          hasResults ? 'max-h-none flex-1 scroll-py-2 px-2 pb-2 mask-b-from-92% [scrollbar-width:none]' : 'h-0 p-0'
        }
      >
        {hasResults && (
          <CommandGroup heading={hasInput ? 'Search results' : 'Recent'} className="**:[[cmdk-group-heading]]:px-3">
            {items.map((item) => (
              <SearchResultRow
                key={rowValue(item)}
                item={item}
                query={query}
                showIcon={tab === ALL}
                onOpen={openResult}
              />
            ))}
            {found.hasNextPage && (
              <div ref={sentinel} className="grid h-10 place-items-center">
                {found.isFetchingNextPage && <Spinner />}
              </div>
            )}
          </CommandGroup>
        )}
      </CommandList>
      {!hasResults && (
        <SearchStatus
          search={search}
          tab={tab}
          isLoading={isLoading}
          hasFailed={found.isError && items.length === 0}
          onRetry={() => void found.refetch()}
          onClear={() => {
            setQuery('')
            field.current?.focus()
          }}
        />
      )}
    </Command>
  )
}

/** An emptied field counts at once. */
function useDebounced(query: string): string {
  const [debounced, setDebounced] = useState('')
  useEffect(() => {
    const timer = setTimeout(() => setDebounced(query), query ? DEBOUNCE_MS : 0)
    return () => clearTimeout(timer)
  }, [query])
  return debounced
}

const listKeys = ['ArrowUp', 'ArrowDown', 'Home', 'End', 'Enter']

/** On a tab these keys are the tab's own. */
function keepFromList(event: KeyboardEvent): void {
  if (listKeys.includes(event.key)) event.stopPropagation()
}

/** Always the same function, so that no row is drawn again for it. */
function useOpenResult(onOpenChange: SearchDialogProps['onOpenChange']): (item: SearchResultItem) => void {
  const navigate = useNavigate()
  const { openEntryPeek, openMomentPeek, openThreadPeek } = useDetailPeekNavigation()
  return useCallback(
    ({ kind, id, date }) => {
      onOpenChange(false)
      if (kind === 'moment') return openMomentPeek(id)
      if (kind === 'thread') return openThreadPeek(id)
      if (kind === 'reflection') return void navigate({ to: '/reflect', search: { id } })
      const day = formatDateLabel(date, 'yyyy-MM-dd')
      if (day) openEntryPeek(day)
    },
    [onOpenChange, navigate, openEntryPeek, openMomentPeek, openThreadPeek],
  )
}
