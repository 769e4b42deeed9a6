/*
 * Answers search requests from the windows, with an empty page while the journal is locked.
 */
import { handleWhenUnlocked } from '../ipc/requests.ts'
import { EMPTY_SEARCH_PAGE, searchJournal } from '../search/search.ts'

export function registerSearchHandlers(): void {
  handleWhenUnlocked('search:query', { resultWhenLocked: EMPTY_SEARCH_PAGE }, searchJournal)
}
