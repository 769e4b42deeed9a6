import { memo, type Ref, useState } from 'react'
import type { ThreadType } from '#shared/memory-vocabulary.ts'
import { cn } from '../../ui/cn.ts'
import { Popover, PopoverContent } from '../../ui/popover.tsx'
import { threadColors } from '../thread-colors.ts'
import { formatDayIndex, formatDayRange } from './day-index.ts'
import type { TimelineMarker } from './layout.ts'
import { TimelineMomentList } from './timeline-moment-list.tsx'
import type { TimelineSelection } from './use-timeline-view.ts'

interface TimelineMarkersProps {
  markers: TimelineMarker[]
  type: ThreadType
  selection: TimelineSelection
  onSelect: (selection: TimelineSelection) => void
  onMoment: (id: string) => void
}

/**
 * The markers on the axis. There can be many, so they share a single popover instead of creating one for each marker.
 */
export const TimelineMarkers = memo(function TimelineMarkers({
  markers,
  type,
  selection,
  onSelect,
  onMoment,
}: TimelineMarkersProps) {
  const selectedDay = selection && 'day' in selection ? selection.day : undefined
  const isSelected = ({ id, items }: TimelineMarker) => {
    if (!selection) return false
    return 'day' in selection ? items.some(({ day }) => day === selection.day) : id === selection.markerId
  }
  const openMarker = markers.find((marker) => marker.items.length > 1 && isSelected(marker))
  const listedItems = openMarker?.items.filter(({ day }) => selectedDay === undefined || day === selectedDay) ?? []
  const [anchor, setAnchor] = useState<HTMLButtonElement | null>(null)

  return (
    <>
      {markers.map((marker) => (
        <Marker
          key={marker.id}
          ref={marker === openMarker ? setAnchor : undefined}
          marker={marker}
          type={type}
          isSelected={isSelected(marker)}
          onPress={() => {
            const [first] = marker.items
            if (marker.items.length === 1 && first) onMoment(first.id)
            else onSelect(marker === openMarker ? null : { markerId: marker.id })
          }}
        />
      ))}
      <Popover
        open={openMarker !== undefined && anchor !== null}
        onOpenChange={(_open, { event }) => {
          // Ignore clicks on the marker, because its `onPress` already closes the popover. If the popover were closed
          // here first, `onPress` would open it again.
          if (!(event.target instanceof Node && anchor?.contains(event.target))) onSelect(null)
        }}
      >
        <PopoverContent
          anchor={anchor}
          sideOffset={10}
          finalFocus={() => anchor}
          aria-label={openMarker && formatMarkerDates(openMarker, selectedDay)}
          className="p-1"
        >
          <p className="px-2.5 pt-2 pb-1 font-medium text-ink-faint text-note">
            {openMarker && formatMarkerDates(openMarker, selectedDay)}
          </p>
          <TimelineMomentList items={listedItems} onMoment={onMoment} />
        </PopoverContent>
      </Popover>
    </>
  )
})

function formatMarkerDates({ items }: TimelineMarker, selectedDay: number | undefined): string {
  if (selectedDay !== undefined) return formatDayIndex(selectedDay)
  return formatDayRange(items[0]?.day ?? 0, items.at(-1)?.day ?? 0)
}

/** The diameter of a marker with a single moment of low, medium or high significance, in pixels. */
const SIZES_BY_RANK = [8, 10, 14]

interface MarkerProps {
  ref: Ref<HTMLButtonElement> | undefined
  marker: TimelineMarker
  type: ThreadType
  isSelected: boolean
  onPress: () => void
}

/**
 * A dot on the axis for one or more moments. Its size shows how significant they are. If all of them are insignificant,
 * the dot is hollow.
 */
function Marker({ ref, marker, type, isSelected, onPress }: MarkerProps) {
  const { x, items } = marker
  const isMultiple = items.length > 1
  const rank = Math.max(...items.map((item) => item.rank))
  const size = (SIZES_BY_RANK[rank] ?? 8) + (isMultiple ? 4 : 0)
  const label = isMultiple
    ? `${items.length} moments, ${formatMarkerDates(marker, undefined)}`
    : `${items[0]?.title}, ${formatDayIndex(items[0]?.day ?? 0)}`
  return (
    <button
      ref={ref}
      type="button"
      aria-label={label}
      aria-expanded={isMultiple ? isSelected : undefined}
      data-selected={isSelected || undefined}
      onClick={onPress}
      className="absolute top-1/2 grid size-6 -translate-1/2 place-items-center rounded-full"
      style={{ left: x }}
    >
      <i
        className={cn(
          'grid place-items-center rounded-full ring-2 ring-page',
          threadColors[type],
          isSelected && 'ring-ink',
        )}
        style={{ width: size, height: size }}
      >
        {rank === 0 && <i className="rounded-full bg-page" style={{ width: size - 4, height: size - 4 }} />}
      </i>
    </button>
  )
}
