import {
  type Announcements,
  closestCenter,
  DndContext,
  type DragEndEvent,
  DragOverlay,
  type DropAnimation,
  KeyboardSensor,
  PointerSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core'
import { arrayMove, SortableContext, sortableKeyboardCoordinates, verticalListSortingStrategy } from '@dnd-kit/sortable'
import { useNavigate } from '@tanstack/react-router'
import { ChevronDown } from 'lucide-react'
import { memo, useCallback, useMemo, useState } from 'react'
import { createPortal } from 'react-dom'
import type { PinnedListItem } from '#shared/pinned.ts'
import { usePinMutations, usePinnedList } from '../../data/pinned.ts'
import { cn } from '../../ui/cn.ts'
import { prefersReducedMotion } from '../../ui/motion.ts'
import { showPinError } from '../page/pin-menu-item.tsx'
import { useDetailPeekNavigation } from '../peek/peek-navigation.tsx'
import { useStoredFlag } from '../stored-flag.ts'
import { PinnedItem, PinnedItemOverlay, pinnedItemLabel } from './pinned-item.tsx'

/** The pinned items in the sidebar. The user can drag them into another order. */
export const PinnedList = memo(function PinnedList() {
  const { data: items = [] } = usePinnedList()
  const [isExpanded, setExpanded] = useStoredFlag('orvale:pinned-expanded', true)
  if (items.length === 0) return null

  return (
    <section aria-labelledby="sidebar-pinned-header">
      <button
        id="sidebar-pinned-header"
        type="button"
        aria-expanded={isExpanded}
        onClick={() => setExpanded(!isExpanded)}
        className="group flex h-6 w-full items-center gap-1 rounded-control px-2.5 text-note font-medium text-ink-faint -outline-offset-2"
      >
        Pinned
        <ChevronDown
          className={cn(
            'size-3.5 opacity-0 transition group-hover:opacity-100 group-focus-visible:opacity-100',
            !isExpanded && '-rotate-90',
          )}
        />
      </button>
      <div
        inert={!isExpanded}
        aria-hidden={!isExpanded}
        className={cn(
          'grid transition-[grid-template-rows] duration-(--time-move)',
          isExpanded ? 'grid-rows-[1fr]' : 'grid-rows-[0fr]',
        )}
      >
        <div className="min-h-0 overflow-hidden">
          <SortablePins items={items} />
        </div>
      </div>
    </section>
  )
})

function SortablePins({ items }: { items: PinnedListItem[] }) {
  const { unpin, reorder } = usePinMutations()
  const { mutateAsync: requestUnpin } = unpin
  const unpinItem = useCallback((pinnedId: string) => void requestUnpin(pinnedId).catch(showPinError), [requestUnpin])
  const [draggedId, setDraggedId] = useState<string>()
  /**
   * The new order, until the main process has stored it. Without this, a dropped row would briefly jump back to its old
   * position.
   */
  const [pendingOrder, setPendingOrder] = useState<string[]>()
  const visibleItems = useMemo(() => (pendingOrder ? sortByIds(items, pendingOrder) : items), [items, pendingOrder])
  const visibleIds = useMemo(() => visibleItems.map(({ id }) => id), [visibleItems])
  const draggedItem = visibleItems.find(({ id }) => id === draggedId)

  const sensors = useSensors(useSensor(PointerSensor, pointerOptions), useSensor(KeyboardSensor, keyboardOptions))

  const handleDrop = ({ active, over }: DragEndEvent) => {
    setDraggedId(undefined)
    const oldIndex = visibleIds.indexOf(String(active.id))
    const newIndex = visibleIds.indexOf(String(over?.id))
    if (oldIndex === newIndex || oldIndex < 0 || newIndex < 0) return

    const newOrder = arrayMove(visibleIds, oldIndex, newIndex)
    const isCurrentOrder = newOrder.every((id, index) => id === items[index]?.id)
    if (isCurrentOrder) return setPendingOrder(undefined)
    setPendingOrder(newOrder)
    reorder.mutate(newOrder, { onSettled: () => setPendingOrder(undefined) })
  }

  const openItem = useOpenPinnedItem()
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      accessibility={{ announcements: createDragAnnouncements(visibleItems), screenReaderInstructions }}
      onDragStart={({ active }) => setDraggedId(String(active.id))}
      onDragCancel={() => setDraggedId(undefined)}
      onDragEnd={handleDrop}
    >
      <SortableContext items={visibleIds} strategy={verticalListSortingStrategy}>
        <ul>
          {visibleItems.map((item) => (
            <PinnedItem key={item.id} item={item} onOpen={openItem} onUnpin={unpinItem} />
          ))}
        </ul>
      </SortableContext>
      {createPortal(
        <DragOverlay zIndex={9999} dropAnimation={prefersReducedMotion() ? null : dropAnimation}>
          {draggedItem && <PinnedItemOverlay item={draggedItem} />}
        </DragOverlay>,
        document.body,
      )}
    </DndContext>
  )
}

/**
 * Sorts the items by the position of their ids in `orderedIds`. Items with other ids, such as a new pin, are put at the
 * end.
 */
function sortByIds(items: PinnedListItem[], orderedIds: string[]): PinnedListItem[] {
  const positions = new Map(orderedIds.map((id, index) => [id, index]))
  const positionOf = (item: PinnedListItem) => positions.get(item.id) ?? orderedIds.length
  return items.toSorted((a, b) => positionOf(a) - positionOf(b))
}

/** A drag begins after 4 pixels. A shorter movement is still a click. */
const pointerOptions = { activationConstraint: { distance: 4 } }
/** Only Space starts a drag, because Enter opens the item. */
const keyboardOptions = {
  coordinateGetter: sortableKeyboardCoordinates,
  keyboardCodes: { start: ['Space'], cancel: ['Escape'], end: ['Space', 'Enter'] },
}

const dropAnimation: DropAnimation = { duration: 180, easing: 'cubic-bezier(0.18, 0.67, 0.3, 1)' }

const screenReaderInstructions = {
  draggable: 'Press Enter to open, or Space to move. Then the arrow keys move it, Space drops it, and Escape cancels.',
}

/** Returns what screen readers announce during a drag. */
function createDragAnnouncements(items: PinnedListItem[]): Announcements {
  const labelOf = (id: string | number) => {
    const item = items.find((candidate) => candidate.id === id)
    return item ? pinnedItemLabel(item) : 'The item'
  }
  const positionOf = (id: string | number) => `${items.findIndex((item) => item.id === id) + 1} of ${items.length}`
  return {
    onDragStart: () => undefined, // `onDragOver` is called immediately afterwards, and also announces the position.
    onDragOver: ({ active, over }) => (over ? `Moving ${labelOf(active.id)}, ${positionOf(over.id)}.` : undefined),
    onDragEnd: ({ active, over }) => `${labelOf(active.id)} dropped${over ? `, ${positionOf(over.id)}` : ''}.`,
    onDragCancel: ({ active }) => `${labelOf(active.id)} put back.`,
  }
}

/**
 * Returns a function that opens a pinned item. The function stays the same between renders, so that the memoised rows
 * don't render again.
 */
function useOpenPinnedItem(): (item: PinnedListItem) => void {
  const { openEntryPeek, openMomentPeek, openThreadPeek } = useDetailPeekNavigation()
  const navigate = useNavigate()
  return useCallback(
    ({ item_type, entry_date, moment_id, thread_id, chat_id }) => {
      if (item_type === 'entry' && entry_date) openEntryPeek(entry_date)
      if (item_type === 'moment' && moment_id) openMomentPeek(moment_id)
      if (item_type === 'thread' && thread_id) openThreadPeek(thread_id)
      if (item_type === 'reflection' && chat_id) void navigate({ to: '/reflect', search: { id: chat_id } })
    },
    [openEntryPeek, openMomentPeek, openThreadPeek, navigate],
  )
}
