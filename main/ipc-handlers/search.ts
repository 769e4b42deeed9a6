import { handle } from '../ipc/requests.ts'
import { NOTHING_FOUND, searchJournal } from '../search/search.ts'

export function registerSearchHandlers(): void {
  handle('search:query', { locked: NOTHING_FOUND }, searchJournal)
}
