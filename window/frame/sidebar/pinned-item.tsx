import { useSortable } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { format } from 'date-fns'
import { PinOff } from 'lucide-react'
import { memo } from 'react'
import { parseDayKey } from '#shared/day-key.ts'
import type { PinnedListItem } from '#shared/pinned.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'

interface PinnedItemProps {
  item: PinnedListItem
  onOpen: (item: PinnedListItem) => void
  onUnpin: (pinnedId: string) => void
}

export const PinnedItem = memo(function PinnedItem({ item, onOpen, onUnpin }: PinnedItemProps) {
  const { setNodeRef, setActivatorNodeRef, attributes, listeners, transform, transition, isDragging } = useSortable({
    id: item.id,
  })
  return (
    <li
      ref={setNodeRef}
      style={{ transform: CSS.Translate.toString(transform), transition }}
      className={cn('group relative', isDragging && 'opacity-0')}
    >
      <PinnedItemContent {...{ item, onOpen, onUnpin, setActivatorNodeRef, attributes, listeners }} />
    </li>
  )
})

type DragHandleProps = Pick<ReturnType<typeof useSortable>, 'setActivatorNodeRef' | 'attributes' | 'listeners'>

/**
 * The content of a row. It is a memoised component of its own, because dnd-kit renders all rows again and again during
 * a drag.
 */
const PinnedItemContent = memo(function PinnedItemContent({
  item,
  onOpen,
  onUnpin,
  setActivatorNodeRef,
  attributes,
  listeners,
}: PinnedItemProps & DragHandleProps) {
  const label = pinnedItemLabel(item)
  return (
    <>
      {/* Only the label can be dragged, so that a click on the button beside it never moves the row. */}
      <button
        {...attributes}
        {...listeners}
        ref={setActivatorNodeRef}
        type="button"
        onClick={() => onOpen(item)}
        className={cn(
          rowClassName,
          'w-full -outline-offset-2 group-hover:bg-hover group-hover:pr-8 group-hover:text-ink group-has-[[aria-label]:focus-visible]:pr-8',
        )}
      >
        <bdi className="truncate">{label}</bdi>
      </button>
      <Tooltip>
        <TooltipTrigger asChild>
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label={`Unpin ${label}`}
            onClick={() => onUnpin(item.id)}
            className="absolute top-1 right-1 text-ink-faint opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
          >
            <PinOff className="size-3.5" />
          </Button>
        </TooltipTrigger>
        <TooltipContent side="right">Unpin</TooltipContent>
      </Tooltip>
    </>
  )
})

const rowClassName = 'flex h-8 items-center rounded-control px-2.5 text-left text-ui text-ink-soft transition-colors'

/** The copy of a row that follows the pointer while the user drags it. */
export function PinnedItemOverlay({ item }: { item: PinnedListItem }) {
  return (
    <div className={cn(rowClassName, 'cursor-grabbing bg-raised text-ink shadow-float')}>
      <bdi className="truncate">{pinnedItemLabel(item)}</bdi>
    </div>
  )
}

const defaultLabels = {
  entry: 'Journal entry',
  moment: 'Untitled moment',
  thread: 'Untitled thread',
  reflection: 'New chat',
}

export function pinnedItemLabel({ item_type, entry_date, label }: PinnedListItem): string {
  const day = item_type === 'entry' ? parseDayKey(entry_date ?? undefined) : null
  if (day) return format(day, 'EEE, MMM d, yyyy')
  return label?.trim() || defaultLabels[item_type]
}
