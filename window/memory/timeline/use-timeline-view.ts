import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { prefersReducedMotion } from '../../ui/motion.ts'
import { dayIndexOf } from './day-index.ts'
import type { TimelineItems } from './items.ts'
import { type TimelineScale, timelineScale } from './scale.ts'

/** A request to show a day. Each request is a new object, so that the user can ask for the same day again. */
export interface TimelineFocusRequest {
  dateKey: DayKey
}

/** The day or marker whose moments are listed in the popover. Null while the popover is closed. */
export type TimelineSelection = { day: number } | { markerId: string } | null

interface View {
  width: number
  height: number
  /** From 0 (all days are visible) to 1 (the days are far apart). */
  zoom: number
  scrollLeft: number
  /** Increases when the timeline must be scrolled by the program, and not when the user has scrolled it. */
  scrollRequests: number
}

export const ZOOM_STEP = 0.16
const ZOOM_MS = 240
const ZOOM_PER_PIXEL = 0.0025
const PIXELS_PER_LINE = 16

interface TimelineViewOptions {
  items: TimelineItems
  active: boolean
  focusRequest: TimelineFocusRequest | undefined
}

/**
 * Controls which part of the timeline is visible. When the user zooms, one day keeps its position: the day under the
 * pointer, or the day in the middle if the toolbar is used.
 */
export function useTimelineView({ items: { dated }, active, focusRequest }: TimelineViewOptions) {
  const viewport = useRef<HTMLElement>(null)
  const [view, setView] = useState<View>({ width: 0, height: 0, zoom: 0, scrollLeft: 0, scrollRequests: 0 })
  const [selection, setSelection] = useState<TimelineSelection>(null)
  const latestView = useRef(view)
  const animationFrame = useRef(0)

  const firstDay = dated[0]?.day ?? 0
  const lastDay = dated.at(-1)?.day ?? firstDay
  const canZoom = lastDay > firstDay
  const { width, zoom, scrollLeft, scrollRequests } = view
  const scale = useMemo(() => timelineScale(firstDay, lastDay, width, zoom), [firstDay, lastDay, width, zoom])

  const updateView = (changes: Partial<View>) => {
    latestView.current = { ...latestView.current, ...changes }
    setView(latestView.current)
  }
  /** Applies the changes and scrolls, so that the day is at the position `x` of the viewport. */
  const showDayAt = (day: number, x: number, changes: Partial<View>) => {
    const next = { ...latestView.current, ...changes }
    const nextScale = timelineScale(firstDay, lastDay, next.width, next.zoom)
    const limit = nextScale.width - next.width
    updateView({
      ...changes,
      scrollLeft: clamp(nextScale.xForDay(day) - x, 0, limit),
      scrollRequests: next.scrollRequests + 1,
    })
  }
  const getDayAt = (x: number) => {
    const { width, zoom, scrollLeft } = latestView.current
    return timelineScale(firstDay, lastDay, width, zoom).dayAtX(scrollLeft + x)
  }
  const stopAnimation = () => cancelAnimationFrame(animationFrame.current)

  const zoomTo = (newZoom: number, x = latestView.current.width / 2) => {
    stopAnimation()
    setSelection(null)
    showDayAt(getDayAt(x), x, { zoom: clamp(newZoom, 0, 1) })
  }
  const zoomBy = (step: number) => {
    stopAnimation()
    setSelection(null)
    const startZoom = latestView.current.zoom
    const endZoom = clamp(startZoom + step, 0, 1)
    const x = latestView.current.width / 2
    const day = getDayAt(x)
    const startTime = performance.now()
    const advance = (now: number) => {
      const progress = prefersReducedMotion() ? 1 : clamp((now - startTime) / ZOOM_MS, 0, 1)
      showDayAt(day, x, { zoom: startZoom + (endZoom - startZoom) * (1 - (1 - progress) ** 2) })
      if (progress < 1) animationFrame.current = requestAnimationFrame(advance)
    }
    advance(startTime)
  }

  const measureViewport = useEffectEvent(() => {
    const { clientWidth = 0, clientHeight = 0 } = viewport.current ?? {}
    const { width, height } = latestView.current
    if (clientWidth === 0 || (clientWidth === width && clientHeight === height)) return
    const size = { width: clientWidth, height: clientHeight }
    if (width === 0) updateView(size)
    else showDayAt(getDayAt(width / 2), clientWidth / 2, size)
  })
  const hasAxis = dated.length > 0
  useLayoutEffect(() => {
    if (!active || !hasAxis || !viewport.current) return
    measureViewport()
    const resizeObserver = new ResizeObserver(() => measureViewport())
    resizeObserver.observe(viewport.current)
    return () => resizeObserver.disconnect()
  }, [active, hasAxis])

  // Scroll in an effect, because the canvas must first be rendered with its new width.
  useLayoutEffect(() => {
    if (active && viewport.current) viewport.current.scrollLeft = latestView.current.scrollLeft
  }, [scrollRequests, active])

  const showRequestedDay = useEffectEvent(({ dateKey }: TimelineFocusRequest) => {
    stopAnimation()
    const day = dayIndexOf(dateKey) ?? lastDay
    showDayAt(day, latestView.current.width / 2, { zoom: canZoom ? 1 : latestView.current.zoom })
    if (dated.some((item) => item.day === day)) setSelection({ day })
  })
  const handledRequest = useRef<TimelineFocusRequest>(undefined)
  const isReady = active && width > 0
  useLayoutEffect(() => {
    if (!isReady || !focusRequest || focusRequest === handledRequest.current) return
    handledRequest.current = focusRequest
    showRequestedDay(focusRequest)
  }, [isReady, focusRequest])

  useEffect(() => {
    if (!active) return
    return () => {
      cancelAnimationFrame(animationFrame.current)
      setSelection(null)
    }
  }, [active])

  const zoomWithWheel = useEffectEvent((event: WheelEvent) => {
    const { deltaX, deltaY, deltaMode, ctrlKey, shiftKey, metaKey } = event
    if (!canZoom || ctrlKey || shiftKey || metaKey || Math.abs(deltaX) >= Math.abs(deltaY)) return
    const { zoom, height } = latestView.current
    const pixelsPerUnit = [1, PIXELS_PER_LINE, height][deltaMode] ?? 1
    const newZoom = clamp(zoom + deltaY * pixelsPerUnit * ZOOM_PER_PIXEL, 0, 1)
    if (newZoom === zoom || !viewport.current) return
    event.preventDefault()
    zoomTo(newZoom, event.clientX - viewport.current.getBoundingClientRect().left)
  })
  useEffect(() => {
    const element = viewport.current
    if (!active || !hasAxis || !element) return
    const handleWheel = (event: WheelEvent) => zoomWithWheel(event)
    element.addEventListener('wheel', handleWheel, { passive: false })
    return () => element.removeEventListener('wheel', handleWheel)
  }, [active, hasAxis])

  const dragProps = useMouseDrag(viewport, () => {
    stopAnimation()
    setSelection(null)
  })
  return {
    viewportProps: {
      ref: viewport as RefObject<HTMLDivElement | null>,
      onScroll: () => {
        const scrollPosition = viewport.current?.scrollLeft ?? 0
        // The event also follows when the program has scrolled, and the browser rounds that position to whole pixels.
        if (active && Math.abs(scrollPosition - latestView.current.scrollLeft) >= 1)
          updateView({ scrollLeft: scrollPosition })
      },
      ...dragProps,
    },
    scale: scale as TimelineScale,
    height: view.height,
    zoom,
    scrollLeft,
    canZoom,
    zoomTo,
    zoomBy,
    selection,
    setSelection,
  }
}

/** Lets the user move the timeline by dragging it with the mouse. */
function useMouseDrag(viewport: RefObject<HTMLElement | null>, onStart: () => void) {
  const dragStart = useRef<{ x: number; scrollLeft: number }>(undefined)
  const [isDragging, setDragging] = useState(false)
  return {
    'data-dragging': isDragging || undefined,
    onPointerDown: ({ pointerType, button, clientX, pointerId, target }: React.PointerEvent) => {
      const element = viewport.current
      if (!element || pointerType !== 'mouse' || button !== 0 || element.scrollWidth <= element.clientWidth) return
      if (target instanceof Element && target.closest('button, input')) return
      onStart()
      element.setPointerCapture(pointerId)
      dragStart.current = { x: clientX, scrollLeft: element.scrollLeft }
      setDragging(true)
    },
    onPointerMove: ({ clientX }: React.PointerEvent) => {
      if (dragStart.current && viewport.current) {
        viewport.current.scrollLeft = dragStart.current.scrollLeft + dragStart.current.x - clientX
      }
    },
    onLostPointerCapture: () => {
      dragStart.current = undefined
      setDragging(false)
    },
  }
}

const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max))
