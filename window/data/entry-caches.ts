/** Updates the cached entry and the cached lists of entries after a save, so that they don't have to be read again. */

import type { QueryClient, QueryKey } from '@tanstack/react-query'
import type { DayKey } from '#shared/day-key.ts'
import type { Entry, EntryImagePreview, EntryMetadata } from '#shared/entries.ts'
import { getEntryAttachmentReferences } from '#shared/entry-images.ts'
import { queryKeys } from './query-keys.ts'

/**
 * Writes a saved entry to the cache, and to all cached lists whose dates include its day. Lists that don't change stay
 * the same objects, so React doesn't render them again.
 */
export function patchEntryCaches(cache: QueryClient, entry: Entry): void {
  setCachedEntry(cache, entry.id, entry.entry_date, entry)

  updateCachedRanges<EntryMetadata>(cache, queryKeys.entries.metadataInRangeRoot(), entry.entry_date, (entries) =>
    upsertEntryMetadata(entries, entry),
  )
  // The callback below searches the whole text for images. Doing this at every save would slow down typing, so the
  // callback only runs if a list of images is cached.
  updateCachedRanges<EntryImagePreview>(
    cache,
    queryKeys.entries.imagePreviewsInRangeRoot(),
    entry.entry_date,
    (previews) =>
      upsertImagePreview(previews, {
        entry_id: entry.id,
        entry_date: entry.entry_date,
        images: getEntryAttachmentReferences(entry.content),
      }),
  )
}

/**
 * Writes an entry to the cache, or null if the day has none. A running read of the day is cancelled, because it could
 * bring the old text back.
 */
export function setCachedEntry(cache: QueryClient, id: string, day: DayKey | undefined, entry: Entry | null): void {
  cache.setQueryData(queryKeys.entry.byId(id), entry)
  if (!day) return
  void cache.cancelQueries({ queryKey: queryKeys.entry.byDate(day) })
  cache.setQueryData(queryKeys.entry.byDate(day), entry)
}

/** Adds an entry's metadata to a list, or replaces it there. Returns the same array if nothing has changed. */
export function upsertEntryMetadata(entries: EntryMetadata[], entry: EntryMetadata): EntryMetadata[] {
  const { id, entry_date, word_count, is_finished } = entry
  const metadata: EntryMetadata = { id, entry_date, word_count: word_count ?? null, is_finished }
  const cached = entries.find((other) => other.id === id || other.entry_date === entry_date)
  if (!cached) return sortNewestFirst([...entries, metadata])
  const isUnchanged =
    cached.id === id &&
    cached.entry_date === entry_date &&
    cached.word_count === metadata.word_count &&
    cached.is_finished === is_finished
  return isUnchanged ? entries : entries.with(entries.indexOf(cached), metadata)
}

function upsertImagePreview(previews: EntryImagePreview[], entry: EntryImagePreview): EntryImagePreview[] {
  const isSameEntry = (other: EntryImagePreview) =>
    other.entry_id === entry.entry_id || other.entry_date === entry.entry_date
  const cached = previews.find(isSameEntry)
  const hasImages = entry.images.length > 0
  const isUnchanged = cached ? JSON.stringify(cached) === JSON.stringify(entry) : !hasImages
  if (isUnchanged) return previews
  const otherPreviews = previews.filter((other) => !isSameEntry(other))
  return hasImages ? sortNewestFirst([...otherPreviews, entry]) : otherPreviews
}

/**
 * Returns whether a day is in the date range of a cached list. The query key of such a list ends with its first and its
 * last day.
 */
export function isDateInCachedRange([, , from, to]: QueryKey, day: DayKey): boolean {
  return typeof from === 'string' && typeof to === 'string' && from <= day && day <= to
}

function updateCachedRanges<Item>(
  cache: QueryClient,
  root: QueryKey,
  day: DayKey,
  patch: (items: Item[]) => Item[],
): void {
  for (const { queryKey, state } of cache.getQueryCache().findAll({ queryKey: root })) {
    if (!Array.isArray(state.data) || !isDateInCachedRange(queryKey, day)) continue
    if (state.isInvalidated || state.fetchStatus === 'fetching') {
      // This list is already outdated for another reason. `setQueryData` would mark it as up to date, so read it again
      // instead.
      void cache.invalidateQueries({ queryKey, exact: true })
      continue
    }
    const patched = patch(state.data)
    if (patched !== state.data) cache.setQueryData(queryKey, patched)
  }
}

function sortNewestFirst<Item extends { entry_date: DayKey }>(items: Item[]): Item[] {
  return items.sort((a, b) => (a.entry_date < b.entry_date ? 1 : -1))
}
