/** Keeps lists of days in step with the open page, so that a save refreshes them without reading them again. */

import type { QueryClient, QueryKey } from '@tanstack/react-query'
import type { DayKey } from '#shared/day-key.ts'
import type { Entry, EntryImagePreview, EntryMetadata } from '#shared/entries.ts'
import { getEntryAttachmentReferences } from '#shared/entry-images.ts'
import { queryKeys } from './query-keys.ts'

/** Puts a saved entry everywhere where it shows. What did not change keeps its identity. */
export function patchEntryCaches(cache: QueryClient, entry: Entry): void {
  replaceEntry(cache, entry.id, entry.entry_date, entry)

  patchRanges<EntryMetadata>(cache, queryKeys.entries.metadataInRangeRoot(), entry.entry_date, (entries) =>
    upsertEntryMetadata(entries, entry),
  )
  // The whole text is searched for images only where a screen shows them: someone who writes saves every few moments.
  patchRanges<EntryImagePreview>(cache, queryKeys.entries.imagePreviewsInRangeRoot(), entry.entry_date, (previews) =>
    upsertEntryImages(previews, {
      entry_id: entry.id,
      entry_date: entry.entry_date,
      images: getEntryAttachmentReferences(entry.content),
    }),
  )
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

function patchRanges<Item>(cache: QueryClient, root: QueryKey, day: DayKey, patch: (items: Item[]) => Item[]): void {
  for (const { queryKey, state } of cache.getQueryCache().findAll({ queryKey: root })) {
    if (!Array.isArray(state.data) || !isDateInCachedRange(queryKey, day)) continue
    if (state.isInvalidated || state.fetchStatus === 'fetching') {
      // Patched, it would count as up to date, although it misses other changes as well. So it is read, or read again.
      void cache.invalidateQueries({ queryKey, exact: true })
      continue
    }
    const patched = patch(state.data)
    if (patched !== state.data) cache.setQueryData(queryKey, patched)
  }
}

function newestFirst<Item extends { entry_date: DayKey }>(items: Item[]): Item[] {
  return items.sort((a, b) => (a.entry_date < b.entry_date ? 1 : -1))
}
