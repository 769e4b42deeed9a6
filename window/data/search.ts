/**
 * Searches the journal, both for the search dialog and for the menu with which the user mentions entries, moments and
 * threads in a chat.
 */

import { useInfiniteQuery } from '@tanstack/react-query'
import type { SearchOptions, SearchPage } from '#shared/search.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'

const SEARCH_RESULT_LIMIT = 20

export async function searchJournal(term: string, options: Omit<SearchOptions, 'term'> = {}): Promise<SearchPage> {
  if (!globalThis.search) return { results: [], nextCursor: null }
  const { type = 'all', limit = SEARCH_RESULT_LIMIT } = options
  return search.query({ ...options, term: term.trim(), type, limit })
}

interface GlobalSearchOptions extends Omit<SearchOptions, 'term' | 'cursor'> {
  enabled?: boolean
}

/** Searches the journal page by page. An empty term finds everything, sorted by date. */
export function useGlobalSearch(term: string, { enabled = true, ...options }: GlobalSearchOptions) {
  const query = term.trim()
  const search = { type: 'all', limit: SEARCH_RESULT_LIMIT, ...options } as const
  return useInfiniteQuery({
    ...queryPresets.localStatusQuery,
    queryKey: queryKeys.search.global(query, { term: query, ...search }),
    queryFn: ({ pageParam: cursor }) => searchJournal(query, { ...search, cursor }),
    initialPageParam: null as string | null,
    getNextPageParam: ({ nextCursor }) => nextCursor,
    staleTime: 30_000,
    enabled: enabled && query.length !== 1,
  })
}

interface SearchInput {
  /** The text in the search field. */
  query: string
  /** The same text, but only updated when the user pauses typing. The search uses this text. */
  debounced: string
  searchType: NonNullable<SearchOptions['type']>
  hasDateRange?: boolean
  sortPreference?: SearchOptions['sort'] | null
  /** Whether the search dialog is open. */
  open: boolean
}

export type SearchState = ReturnType<typeof resolveSearchState>

/**
 * Returns what to search for, and whether to search at all. A single letter isn't searched for, since it would match
 * nearly everything.
 */
export function resolveSearchState(input: SearchInput) {
  const { query, debounced, searchType, hasDateRange = false, sortPreference = null, open } = input
  const rawQuery = query.trim()
  const hasInput = rawQuery !== ''
  const hasValidQuery = rawQuery.length >= 2
  const isTooShortQuery = hasInput && !hasValidQuery
  const searchTerm = hasInput ? debounced.trim() : ''
  const isWaitingForDebounce = hasValidQuery && searchTerm !== rawQuery
  const hasActiveFilters = searchType !== 'all' || hasDateRange || sortPreference !== null
  const modeWithoutInput = hasActiveFilters ? 'browse' : 'pristine'
  return {
    rawQuery,
    searchTerm,
    hasInput,
    hasValidQuery,
    isTooShortQuery,
    isWaitingForDebounce,
    hasActiveFilters,
    mode: hasInput ? 'search' : modeWithoutInput,
    effectiveType: searchType,
    resolvedSort: sortPreference ?? (searchTerm.length >= 2 ? 'relevance' : 'newest'),
    enabled: open && !isTooShortQuery && !isWaitingForDebounce,
  } as const
}
