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
import { tellPinFailure } from '../page/pin-menu-item.tsx'
import { useDetailPeekNavigation } from '../peek/peek-navigation.tsx'
import { useStoredFlag } from '../stored-flag.ts'
import { PinnedItem, PinnedItemOverlay, pinLabel } from './pinned-item.tsx'

/** What the user keeps at hand, in an order of their own. */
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
  const {
    unpin: { mutateAsync: unpin },
    reorder,
  } = usePinMutations()
  const takeOff = useCallback((pinnedId: string) => void unpin(pinnedId).catch(tellPinFailure), [unpin])
  const [movingId, setMovingId] = useState<string>()
  /** Shown until the main process has answered, so that a dropped row never jumps back for a moment. */
  const [pendingOrder, setPendingOrder] = useState<string[]>()
  const shown = useMemo(() => (pendingOrder ? inOrder(items, pendingOrder) : items), [items, pendingOrder])
  const shownIds = useMemo(() => shown.map(({ id }) => id), [shown])
  const moving = shown.find(({ id }) => id === movingId)

  const sensors = useSensors(useSensor(PointerSensor, pointerOptions), useSensor(KeyboardSensor, keyboardOptions))

  const drop = ({ active, over }: DragEndEvent) => {
    setMovingId(undefined)
    const [from, to] = [shownIds.indexOf(String(active.id)), shownIds.indexOf(String(over?.id))]
    if (from === to || from < 0 || to < 0) return
    const order = arrayMove(shownIds, from, to)
    if (order.every((id, index) => id === items[index]?.id)) return setPendingOrder(undefined)
    setPendingOrder(order)
    reorder.mutate(order, { onSettled: () => setPendingOrder(undefined) })
  }

  const open = useOpenPin()
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      accessibility={{ announcements: announcementsFor(shown), screenReaderInstructions }}
      onDragStart={({ active }) => setMovingId(String(active.id))}
      onDragCancel={() => setMovingId(undefined)}
      onDragEnd={drop}
    >
      <SortableContext items={shownIds} strategy={verticalListSortingStrategy}>
        <ul>
          {shown.map((item) => (
            <PinnedItem key={item.id} item={item} onOpen={open} onUnpin={takeOff} />
          ))}
        </ul>
      </SortableContext>
      {createPortal(
        <DragOverlay zIndex={9999} dropAnimation={prefersReducedMotion() ? null : dropAnimation}>
          {moving && <PinnedItemOverlay item={moving} />}
        </DragOverlay>,
        document.body,
      )}
    </DndContext>
  )
}

/** Items that the order does not know, such as a new pin, come last. */
function inOrder(items: PinnedListItem[], order: string[]): PinnedListItem[] {
  const places = new Map(order.map((id, place) => [id, place]))
  const placeOf = (item: PinnedListItem) => places.get(item.id) ?? order.length
  return items.toSorted((a, b) => placeOf(a) - placeOf(b))
}

/** A few pixels are still a click. */
const pointerOptions = { activationConstraint: { distance: 4 } }
/** Enter opens an item, so only Space picks it up. */
const keyboardOptions = {
  coordinateGetter: sortableKeyboardCoordinates,
  keyboardCodes: { start: ['Space'], cancel: ['Escape'], end: ['Space', 'Enter'] },
}

const dropAnimation: DropAnimation = { duration: 180, easing: 'cubic-bezier(0.18, 0.67, 0.3, 1)' }

const screenReaderInstructions = {
  draggable: 'Press Enter to open, or Space to move. Then the arrow keys move it, Space drops it, and Escape cancels.',
}

function announcementsFor(items: PinnedListItem[]): Announcements {
  const name = (id: string | number) => {
    const item = items.find((candidate) => candidate.id === id)
    return item ? pinLabel(item) : 'The item'
  }
  const place = (id: string | number) => `${items.findIndex((item) => item.id === id) + 1} of ${items.length}`
  return {
    onDragStart: () => undefined, // At once it is over its own place, which says more.
    onDragOver: ({ active, over }) => (over ? `Moving ${name(active.id)}, ${place(over.id)}.` : undefined),
    onDragEnd: ({ active, over }) => `${name(active.id)} dropped${over ? `, ${place(over.id)}` : ''}.`,
    onDragCancel: ({ active }) => `${name(active.id)} put back.`,
  }
}

/** Stays the same function when a peek opens or closes, so that the rows are not drawn again for it. */
function useOpenPin(): (item: PinnedListItem) => void {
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
