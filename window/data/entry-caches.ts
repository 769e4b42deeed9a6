/** Keeps lists of days in step with the open page, so that a save refreshes them without reading them again. */
import type { QueryClient, QueryKey } from '@tanstack/react-query'
import type { DayKey } from '#shared/day-key.ts'
import type { Entry, EntryImagePreview, EntryMetadata } from '#shared/entries.ts'
import { getEntryAttachmentReferences } from '#shared/entry-images.ts'
import { queryKeys } from './query-keys.ts'

/** Puts a saved entry everywhere where it shows. What did not change keeps its identity. */
export function patchEntryCaches(cache: QueryClient, entry: Entry): void {
  replaceEntry(cache, entry.id, entry.entry_date, entry)

  for (const [key, entries] of rangesOf<EntryMetadata>(cache, queryKeys.entries.metadataInRangeRoot(), entry)) {
    cache.setQueryData(key, upsertEntryMetadata(entries, entry))
  }
  if (!entry.content) return
  const images = getEntryAttachmentReferences(entry.content)
  for (const [key, previews] of rangesOf<EntryImagePreview>(
    cache,
    queryKeys.entries.imagePreviewsInRangeRoot(),
    entry,
  )) {
    cache.setQueryData(key, upsertEntryImages(previews, { entry_id: entry.id, entry_date: entry.entry_date, images }))
  }
}

/**
 * A read that is under way may have been answered before the write, and would bring the old text back. So it is dropped.
 */
export function replaceEntry(cache: QueryClient, id: string, day: DayKey | undefined, entry: Entry | null): void {
  cache.setQueryData(queryKeys.entry.byId(id), entry)
  if (!day) return
  void cache.cancelQueries({ queryKey: queryKeys.entry.byDate(day) })
  cache.setQueryData(queryKeys.entry.byDate(day), entry)
}

/** The same list when nothing in it changes. */
export function upsertEntryMetadata(entries: EntryMetadata[], entry: EntryMetadata): EntryMetadata[] {
  const { id, entry_date, word_count, is_finished } = entry
  const item: EntryMetadata = { id, entry_date, word_count: word_count ?? null, is_finished }
  const index = entries.findIndex((other) => other.id === id || other.entry_date === entry_date)
  const known = entries[index]
  if (!known) return newestFirst([...entries, item])
  const isSame =
    known.id === id &&
    known.entry_date === entry_date &&
    known.word_count === item.word_count &&
    known.is_finished === is_finished
  return isSame ? entries : entries.with(index, item)
}

function upsertEntryImages(previews: EntryImagePreview[], entry: EntryImagePreview): EntryImagePreview[] {
  const isSameEntry = (other: EntryImagePreview) =>
    other.entry_id === entry.entry_id || other.entry_date === entry.entry_date
  const known = previews.find(isSameEntry)
  if (known ? JSON.stringify(known) === JSON.stringify(entry) : entry.images.length === 0) return previews
  const others = previews.filter((other) => !isSameEntry(other))
  return entry.images.length === 0 ? others : newestFirst([...others, entry])
}

export function isDateInCachedRange([, , from, to]: QueryKey, day: DayKey): boolean {
  return typeof from === 'string' && typeof to === 'string' && from <= day && day <= to
}

function rangesOf<Item>(cache: QueryClient, root: QueryKey, { entry_date }: Entry): [QueryKey, Item[]][] {
  return cache
    .getQueriesData<Item[]>({ queryKey: root })
    .filter(
      (range): range is [QueryKey, Item[]] => Array.isArray(range[1]) && isDateInCachedRange(range[0], entry_date),
    )
}

function newestFirst<Item extends { entry_date: DayKey }>(items: Item[]): Item[] {
  return items.sort((a, b) => (a.entry_date < b.entry_date ? 1 : -1))
}
