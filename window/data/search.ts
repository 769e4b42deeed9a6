import { useInfiniteQuery } from '@tanstack/react-query'
import type { SearchOptions } from '#shared/search.ts'
import { SEARCH_RESULT_LIMIT, searchJournal } from '../chat/journal-search.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'

interface GlobalSearchOptions extends Omit<SearchOptions, 'term' | 'cursor'> {
  enabled?: boolean
}

/** An empty term lists the journal by date. */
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
