import { ZoomIn, ZoomOut } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx'
import { Slider } from '../../ui/slider.tsx'
import { formatDayRange } from './day-index.ts'
import type { DatedItem, TimelineItems } from './items.ts'
import type { TimelineScale } from './scale.ts'
import { TimelineMomentList } from './timeline-moment-list.tsx'
import { type useTimelineView, ZOOM_STEP } from './use-timeline-view.ts'

interface TimelineToolbarProps {
  view: ReturnType<typeof useTimelineView>
  items: TimelineItems
  onMoment: (id: string) => void
}

export function TimelineToolbar({ view, items: { dated, undated }, onMoment }: TimelineToolbarProps) {
  const { canZoom, zoom, zoomBy, zoomTo, scale, scrollLeft } = view
  const [isOpen, setOpen] = useState(false)
  return (
    <div className="flex items-center gap-3">
      {undated.length > 0 && (
        <Popover open={isOpen} onOpenChange={setOpen}>
          <PopoverTrigger asChild>
            <Button variant="ghost" size="sm">
              Undated ({undated.length})
            </Button>
          </PopoverTrigger>
          <PopoverContent align="end" aria-label="Undated moments" className="p-1">
            <TimelineMomentList
              items={undated}
              onMoment={(id) => {
                setOpen(false)
                onMoment(id)
              }}
            />
          </PopoverContent>
        </Popover>
      )}
      {canZoom && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form fields.
        <div role="group" aria-label="Zoom timeline" className="flex items-center gap-1">
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label="Zoom out"
            title="Zoom out"
            disabled={zoom === 0}
            onClick={() => zoomBy(-ZOOM_STEP)}
          >
            <ZoomOut />
          </Button>
          <Slider
            className="w-28"
            min={0}
            max={1}
            step={0.01}
            value={zoom}
            onValueChange={(value) => zoomTo(value)}
            getAriaLabel={() => 'Timeline zoom'}
            getAriaValueText={() => formatVisibleDays(dated, scale, scrollLeft)}
            title="Scroll vertically over the timeline to zoom"
          />
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label="Zoom in"
            title="Zoom in"
            disabled={zoom === 1}
            onClick={() => zoomBy(ZOOM_STEP)}
          >
            <ZoomIn />
          </Button>
        </div>
      )}
    </div>
  )
}

/** Returns the range of the visible days, such as "Mar 1, 2024 – Jun 5, 2024". */
function formatVisibleDays(dated: DatedItem[], scale: TimelineScale, scrollLeft: number): string {
  const firstDay = dated[0]?.day ?? 0
  const lastDay = dated.at(-1)?.day ?? 0
  const getDayAt = (x: number) => Math.max(firstDay, Math.min(Math.floor(scale.dayAtX(x)), lastDay))
  return formatDayRange(getDayAt(scrollLeft), getDayAt(scrollLeft + scale.viewportWidth))
}
