import { useCallback, useMemo } from 'react'
import { createPortal } from 'react-dom'
import type { ThreadType } from '#shared/memory-vocabulary.ts'
import type { ThreadTimelineMoment } from '#shared/moments.ts'
import type { ThreadDetail } from '#shared/threads.ts'
import { useDetailPeekNavigation } from '../../frame/peek/peek-navigation.tsx'
import { cn } from '../../ui/cn.ts'
import { threadColors } from '../thread-colors.ts'
import { activityWave, sumActivityByBucket } from './activity-wave.ts'
import { formatDayIndex } from './day-index.ts'
import { buildTimelineItems } from './items.ts'
import { CARD_HEIGHT, layoutTimeline, type TimelineCard } from './layout.ts'
import { timelineTicks } from './ticks.ts'
import { TimelineMarkers } from './timeline-markers.tsx'
import { TimelineToolbar } from './timeline-toolbar.tsx'
import { type TimelineFocusRequest, useTimelineView } from './use-timeline-view.ts'

interface ThreadTimelineProps {
  type: ThreadType
  moments: ThreadTimelineMoment[]
  keyMoments: ThreadDetail['keyMoments']
  /** Whether the tab with the timeline is open. While another tab is open, the timeline keeps its zoom and position. */
  active: boolean
  toolbarHost: HTMLElement | null
  focusRequest: TimelineFocusRequest | undefined
}

export function ThreadTimeline({ type, moments, keyMoments, active, toolbarHost, focusRequest }: ThreadTimelineProps) {
  const items = useMemo(
    () => buildTimelineItems(moments, new Set(keyMoments.map(({ id }) => id))),
    [moments, keyMoments],
  )
  const view = useTimelineView({ items, active, focusRequest })
  const { scale, zoom, height, scrollLeft, selection, setSelection } = view
  const { markers, cards } = useMemo(() => layoutTimeline(items, scale, zoom, height), [items, scale, zoom, height])
  const activity = useMemo(() => sumActivityByBucket(items.dated, scale), [items, scale])
  const { openMomentPeek } = useDetailPeekNavigation()
  const openMoment = useCallback(
    (id: string) => {
      setSelection(null)
      openMomentPeek(id)
    },
    [openMomentPeek, setSelection],
  )

  const isMeasured = scale.viewportWidth > 0
  const isNearViewport = (left: number) => {
    return left >= scrollLeft - scale.cardWidth && left <= scrollLeft + scale.viewportWidth + scale.cardWidth
  }
  return (
    <section aria-label="Thread timeline" className="relative min-h-0 flex-1">
      {active &&
        toolbarHost &&
        createPortal(<TimelineToolbar view={view} items={items} onMoment={openMoment} />, toolbarHost)}
      {items.dated.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: this region is already inside a section.
        <div
          role="region"
          aria-label="Chronological timeline"
          {...view.viewportProps}
          className="absolute inset-0 overflow-x-auto overflow-y-hidden [scrollbar-width:none] data-dragging:cursor-grabbing data-dragging:select-none"
        >
          <div className="relative h-full overflow-x-clip" style={{ width: isMeasured ? scale.width : undefined }}>
            <div className="absolute inset-x-0 top-1/2 h-px bg-line" />
            {isMeasured && (
              <ActivityBand
                activity={activity}
                viewportWidth={scale.viewportWidth}
                scrollLeft={scrollLeft}
                type={type}
              />
            )}
            {isMeasured &&
              timelineTicks(scale, scrollLeft).map(({ x, label }) => (
                <div
                  key={x}
                  className="pointer-events-none absolute top-1/2 -translate-x-1/2 whitespace-nowrap text-ink-faint text-note tabular-nums before:mx-auto before:mb-2.5 before:block before:h-1.5 before:w-px before:bg-field"
                  style={{ left: x }}
                >
                  {label}
                </div>
              ))}
            {isMeasured &&
              cards
                .filter(({ left }) => isNearViewport(left))
                .map((card) => (
                  <MomentCard key={card.item.id} card={card} width={scale.cardWidth} onMoment={openMoment} />
                ))}
            {isMeasured && (
              <TimelineMarkers
                markers={markers.filter(({ x }) => isNearViewport(x))}
                type={type}
                selection={selection}
                onSelect={setSelection}
                onMoment={openMoment}
              />
            )}
          </div>
        </div>
      )}
    </section>
  )
}

interface ActivityBandProps {
  activity: ReturnType<typeof sumActivityByBucket>
  viewportWidth: number
  scrollLeft: number
  type: ThreadType
}

/**
 * Draws only the part of the activity band that is in or near the visible part of the timeline, because the whole
 * canvas can be millions of pixels wide.
 */
function ActivityBand({ activity, viewportWidth, scrollLeft, type }: ActivityBandProps) {
  const left = (Math.round(scrollLeft / viewportWidth) - 1) * viewportWidth
  const width = 3 * viewportWidth
  const clipPath = useMemo(() => activityWave(activity, left, left + width), [activity, left, width])
  return (
    <div
      className={cn('absolute top-1/2 h-36 -translate-y-1/2 opacity-20', threadColors[type])}
      style={{ left, width, clipPath }}
    />
  )
}

interface MomentCardProps {
  card: TimelineCard
  width: number
  onMoment: (id: string) => void
}

/** A card with a lower opacity can't be clicked, because it is too faint to aim at. */
const MIN_CLICKABLE_OPACITY = 0.75

function MomentCard({ card: { item, x, left, side, offset, opacity }, width, onMoment }: MomentCardProps) {
  const isFaint = opacity < MIN_CLICKABLE_OPACITY
  const edgeAtAxis = side === 'top' ? 'bottom' : 'top'
  return (
    <div aria-hidden={isFaint} style={{ opacity }}>
      <i className="absolute w-px bg-line" style={{ left: x, height: offset, [edgeAtAxis]: '50%' }} />
      <button
        type="button"
        disabled={isFaint}
        onClick={() => onMoment(item.id)}
        className={cn(
          'absolute flex flex-col items-center rounded-control px-3 py-0.5 text-center transition-colors hover:bg-hover',
          side === 'top' ? 'justify-end' : 'justify-start',
        )}
        style={{ left, width, height: CARD_HEIGHT, [edgeAtAxis]: `calc(50% + ${offset}px)` }}
      >
        <span className="text-ink-faint text-note">{formatDayIndex(item.day)}</span>
        <bdi className="line-clamp-2 text-balance font-book text-[0.9375rem] text-ink leading-5 wrap-anywhere">
          {item.title}
        </bdi>
      </button>
    </div>
  )
}
