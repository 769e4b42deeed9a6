/** The dialog that searches the whole journal. It can be opened from every page. */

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
import { SearchResultRow, searchResultKey } from './search-result-row.tsx'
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
        <SearchContent open={open} onOpenChange={onOpenChange} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * The content of the dialog. It is mounted again each time the dialog opens, so every search starts with an empty
 * field.
 */
function SearchContent({ open, onOpenChange }: SearchDialogProps) {
  const field = useRef<HTMLInputElement>(null)
  // Focus the text field in a microtask. Before that, the dialog stores which element gets the focus back when it
  // closes. With `autoFocus`, it would store this text field instead.
  useEffect(() => queueMicrotask(() => field.current?.focus()), [])
  const [query, setQuery] = useState('')
  const [tab, setTab] = useState(ALL)
  const debounced = useDebouncedQuery(query.trim())
  const search = resolveSearchState({ query, debounced, searchType: tab.value, open })
  const { hasInput, searchTerm, isTooShortQuery, isWaitingForDebounce, resolvedSort, enabled } = search
  const resultQuery = useGlobalSearch(searchTerm, { type: tab.value, sort: resolvedSort, enabled })
  const openResult = useOpenResult(onOpenChange)
  const sentinel = useInfiniteScrollSentinel(resultQuery)

  const pages = resultQuery.data?.pages
  const items = useMemo(() => pages?.flatMap(({ results }) => results.map(toSearchResultItem)) ?? [], [pages])
  const isLoading = !isTooShortQuery && (isWaitingForDebounce || resultQuery.isLoading)
  const hasResults = enabled && !isLoading && items.length > 0
  const firstValue = hasResults && items[0] ? searchResultKey(items[0]) : ''

  // Select the first result after each new search. Otherwise, the previously selected item would stay selected if the
  // new search finds it, too.
  const [selectedValue, setSelectedValue] = useState('')
  useEffect(() => setSelectedValue(firstValue), [tab, searchTerm, firstValue])

  return (
    <Command
      label="Search your journal"
      shouldFilter={false}
      loop
      value={selectedValue}
      onValueChange={setSelectedValue}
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
      <SearchTypeTabs tab={tab} onTabChange={setTab} />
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
                key={searchResultKey(item)}
                item={item}
                query={query}
                showIcon={tab === ALL}
                onOpen={openResult}
              />
            ))}
            {resultQuery.hasNextPage && (
              <div ref={sentinel} className="grid h-10 place-items-center">
                {resultQuery.isFetchingNextPage && <Spinner />}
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
          hasFailed={resultQuery.isError && items.length === 0}
          onRetry={() => void resultQuery.refetch()}
          onClear={() => {
            setQuery('')
            field.current?.focus()
          }}
        />
      )}
    </Command>
  )
}

interface SearchTypeTabsProps {
  tab: SearchTypeTab
  onTabChange: (tab: SearchTypeTab) => void
}

function SearchTypeTabs({ tab, onTabChange }: SearchTypeTabsProps) {
  return (
    <Tabs
      value={tab.value}
      onValueChange={(value) => onTabChange(searchTypeTabs.find((option) => option.value === value) ?? ALL)}
      onKeyDown={keepKeysFromResultList}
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
  )
}

const resultListKeys = ['ArrowUp', 'ArrowDown', 'Home', 'End', 'Enter']

/** Stops these keys from reaching the result list while a tab has the focus, because the tabs use the same keys. */
function keepKeysFromResultList(event: KeyboardEvent): void {
  if (resultListKeys.includes(event.key)) event.stopPropagation()
}

/** Returns the query as soon as the user stops typing for a moment. An empty query is returned without this delay. */
function useDebouncedQuery(query: string): string {
  const [debouncedQuery, setDebouncedQuery] = useState('')
  useEffect(() => {
    const timer = setTimeout(() => setDebouncedQuery(query), query === '' ? 0 : DEBOUNCE_MS)
    return () => clearTimeout(timer)
  }, [query])
  return debouncedQuery
}

/**
 * Returns a function that closes the dialog and opens a result. The function stays the same between renders, so that
 * the memoised rows don't render again.
 */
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
