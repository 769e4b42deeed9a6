/*
 * Types the search request, which takes options and returns one page.
 */
import type { SearchOptions, SearchPage } from '../search.ts'

export interface SearchRequests {
  'search:query': (options: SearchOptions) => SearchPage
}
