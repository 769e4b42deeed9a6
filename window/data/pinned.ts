/*
 * Reads the user's pins and changes them through `pinnedRepository`, with the query cache as the
 * state that the hooks share. Each mutation ends by invalidating the keys under `pinned.root()`.
 * Pinning and unpinning do this only after a success, while reordering writes to the cache first
 * and therefore has to undo its change on failure.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { PinnedListItem, PinTarget } from '#shared/pinned.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { pinnedRepository } from './repositories.ts'

/** Reads the pinned items, in the order that the user has chosen. */
export function usePinnedList() {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.pinned.list(),
    queryFn: () => pinnedRepository.list(),
    staleTime: 30_000,
  })
}

export function usePinStatus(target: PinTarget | undefined) {
  return useQuery({
    ...queryPresets.localStatusQuery,
    queryKey: target ? queryKeys.pinned.status(target) : queryKeys.pinned.statusRoot(),
    queryFn: async () => (target ? pinnedRepository.status(target) : { isPinned: false, pinnedId: null }),
    staleTime: 30_000,
    enabled: Boolean(target),
  })
}

export function usePinMutations() {
  const cache = useQueryClient()
  const refresh = () => cache.invalidateQueries({ queryKey: queryKeys.pinned.root() })
  const listKey = queryKeys.pinned.list()

  const pin = useMutation({
    mutationFn: (target: PinTarget) => pinnedRepository.pin(target),
    onSuccess: () => void refresh(),
  })
  const unpin = useMutation({
    mutationFn: (pinnedId: string) => pinnedRepository.unpin(pinnedId),
    onSuccess: () => void refresh(),
  })
  /** Call this with the ids of all pins in their new order. The list shows the new order at once. */
  const reorder = useMutation({
    mutationFn: (orderedIds: string[]) => pinnedRepository.reorder(orderedIds),
    onMutate: (orderedIds) => {
      // A read that is already running could otherwise overwrite the new order with the old one.
      void cache.cancelQueries({ queryKey: listKey })
      const previousItems = cache.getQueryData<PinnedListItem[]>(listKey)
      if (previousItems) cache.setQueryData(listKey, reorderItems(previousItems, orderedIds))
      // The returned items are handed to `onError`. They are undefined if no list was cached, and
      // then there is nothing to restore.
      return previousItems
    },
    onError: (_error, _orderedIds, previousItems) => {
      if (previousItems) cache.setQueryData(listKey, previousItems)
    },
    onSettled: () => void refresh(),
  })
  return { pin, unpin, reorder }
}

/**
 * The position is the index in `orderedIds`, and unknown ids leave a gap. Items whose id isn't in
 * `orderedIds` are dropped from the result.
 */
function reorderItems(items: PinnedListItem[], orderedIds: string[]): PinnedListItem[] {
  const itemsById = new Map(items.map((item) => [item.id, item]))
  return orderedIds.flatMap((id, position) => {
    const item = itemsById.get(id)
    return item ? [{ ...item, position }] : []
  })
}
