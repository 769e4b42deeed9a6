import { handle } from '../ipc/requests.ts'
import { NOTHING_FOUND, searchJournal } from '../search/search.ts'

export function registerSearchHandlers(): void {
  handle('search:query', { resultWhenLocked: NOTHING_FOUND }, searchJournal)
}
