import { format, isValid, parseISO } from 'date-fns'
import type { SearchResult } from '#shared/search.ts'
import type { SourceKind } from '../../chat/source-links.tsx'

/** A search result with the texts that its row shows. */
export interface SearchResultItem {
  kind: SourceKind
  id: string
  title: string
  /** The date of the result. For an entry, this is the day that opens on a click. */
  date: string
  excerpt: string | null
}

export function toSearchResultItem({ kind, id, name, date, excerpt, extra }: SearchResult): SearchResultItem {
  const item = { kind, id, date, excerpt: excerpt || null }
  switch (kind) {
    case 'entry': {
      const entryDate = extra && 'entry_date' in extra ? extra.entry_date : null
      const day = entryDate || date || name
      return { ...item, date: day, title: formatDateLabel(day, 'EEEE, MMMM d, yyyy') || name || 'Journal entry' }
    }
    case 'moment':
      return { ...item, title: name || 'Untitled moment' }
    case 'thread':
      return { ...item, title: name || 'Untitled thread' }
    default:
      return { ...item, title: name || 'New chat' }
  }
}

/** Formats a date for display. `text` can be in ISO 8601 or another common format. Returns null for an invalid date. */
export function formatDateLabel(text: string, pattern = 'MMMM d, yyyy'): string | null {
  const isoDate = parseISO(text)
  const date = isValid(isoDate) ? isoDate : new Date(text)
  return isValid(date) ? format(date, pattern) : null
}
