import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { prefersReducedMotion } from '../../ui/motion.ts'
import { dayIndexOf } from './day-index.ts'
import type { TimelineItems } from './items.ts'
import { timelineScale } from './scale.ts'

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
  /** Increases when the program changes `scrollLeft`. An effect then scrolls the viewport to the new position. */
  scrollRequests: number
}

export const ZOOM_STEP = 0.16
const ZOOM_ANIMATION_MS = 240
const ZOOM_PER_PIXEL = 0.0025
/** Some mouse wheels report lines instead of pixels. A line counts as this many pixels. */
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
  const viewport = useRef<HTMLDivElement>(null)
  const [selection, setSelection] = useState<TimelineSelection>(null)
  const animationFrame = useRef(0)

  const firstDay = dated[0]?.day ?? 0
  const lastDay = dated.at(-1)?.day ?? firstDay
  const canZoom = lastDay > firstDay
  const hasAxis = dated.length > 0
  const { view, latestView, updateView, showDayAt, getDayAt } = useView(firstDay, lastDay)
  const { width, zoom, scrollLeft, scrollRequests } = view
  const scale = useMemo(() => timelineScale(firstDay, lastDay, width, zoom), [firstDay, lastDay, width, zoom])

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
    const showFrame = (now: number) => {
      const progress = prefersReducedMotion() ? 1 : clamp((now - startTime) / ZOOM_ANIMATION_MS, 0, 1)
      const easedProgress = 1 - (1 - progress) ** 2
      showDayAt(day, x, { zoom: startZoom + (endZoom - startZoom) * easedProgress })
      if (progress < 1) animationFrame.current = requestAnimationFrame(showFrame)
    }
    showFrame(startTime)
  }

  useViewportSize(viewport, active && hasAxis, (newWidth, newHeight) => {
    const { width, height } = latestView.current
    if (newWidth === 0 || (newWidth === width && newHeight === height)) return
    const newSize = { width: newWidth, height: newHeight }
    const isFirstSize = width === 0
    if (isFirstSize) updateView(newSize)
    else showDayAt(getDayAt(width / 2), newWidth / 2, newSize)
  })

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

  useWheelListener(viewport, active && hasAxis, (event) => {
    const { deltaX, deltaY, deltaMode, ctrlKey, shiftKey, metaKey } = event
    const isHorizontal = Math.abs(deltaX) >= Math.abs(deltaY)
    if (!canZoom || !viewport.current || isHorizontal || ctrlKey || shiftKey || metaKey) return
    const { zoom, height } = latestView.current
    // `deltaMode` is the unit of `deltaY`: 0 for pixels, 1 for lines, 2 for pages.
    const pixelsPerUnit = [1, PIXELS_PER_LINE, height][deltaMode] ?? 1
    const newZoom = clamp(zoom + deltaY * pixelsPerUnit * ZOOM_PER_PIXEL, 0, 1)
    if (newZoom === zoom) return
    event.preventDefault()
    zoomTo(newZoom, event.clientX - viewport.current.getBoundingClientRect().left)
  })

  const handleScroll = () => {
    const scrollPosition = viewport.current?.scrollLeft ?? 0
    // The browser also sends this event after the program has scrolled, and then rounds the position to whole pixels.
    // Only a difference of at least one pixel means that the user has scrolled.
    const hasUserScrolled = Math.abs(scrollPosition - latestView.current.scrollLeft) >= 1
    if (active && hasUserScrolled) updateView({ scrollLeft: scrollPosition })
  }
  const dragProps = useDragToScroll(viewport, () => {
    stopAnimation()
    setSelection(null)
  })

  return {
    viewportProps: { ref: viewport, onScroll: handleScroll, ...dragProps },
    scale,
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

/** Stores which part of the timeline is visible. `latestView` changes immediately, and `view` with the next render. */
function useView(firstDay: number, lastDay: number) {
  const [view, setView] = useState<View>({ width: 0, height: 0, zoom: 0, scrollLeft: 0, scrollRequests: 0 })
  const latestView = useRef(view)

  const updateView = (changes: Partial<View>) => {
    latestView.current = { ...latestView.current, ...changes }
    setView(latestView.current)
  }
  /** Applies the changes and scrolls, so that the day is at the position `x` of the viewport. */
  const showDayAt = (day: number, x: number, changes: Partial<View>) => {
    const newView = { ...latestView.current, ...changes }
    const newScale = timelineScale(firstDay, lastDay, newView.width, newView.zoom)
    const maxScrollLeft = newScale.width - newView.width
    updateView({
      ...changes,
      scrollLeft: clamp(newScale.xForDay(day) - x, 0, maxScrollLeft),
      scrollRequests: newView.scrollRequests + 1,
    })
  }
  const getDayAt = (x: number) => {
    const { width, zoom, scrollLeft } = latestView.current
    return timelineScale(firstDay, lastDay, width, zoom).dayAtX(scrollLeft + x)
  }
  return { view, latestView, updateView, showDayAt, getDayAt }
}

type Viewport = RefObject<HTMLElement | null>

/** Calls `onSize` with the width and height of the viewport: as soon as it is shown, and whenever its size changes. */
function useViewportSize(viewport: Viewport, isShown: boolean, onSize: (width: number, height: number) => void) {
  const reportSize = useEffectEvent((element: HTMLElement) => onSize(element.clientWidth, element.clientHeight))
  useLayoutEffect(() => {
    const element = viewport.current
    if (!isShown || !element) return
    reportSize(element)
    const resizeObserver = new ResizeObserver(() => reportSize(element))
    resizeObserver.observe(element)
    return () => resizeObserver.disconnect()
  }, [viewport, isShown])
}

/**
 * Calls `onWheel` when the user turns the mouse wheel. React's own `onWheel` can't prevent the browser from scrolling.
 */
function useWheelListener(viewport: Viewport, isShown: boolean, onWheel: (event: WheelEvent) => void) {
  const handleWheel = useEffectEvent(onWheel)
  useEffect(() => {
    const element = viewport.current
    if (!isShown || !element) return
    const listener = (event: WheelEvent) => handleWheel(event)
    element.addEventListener('wheel', listener, { passive: false })
    return () => element.removeEventListener('wheel', listener)
  }, [viewport, isShown])
}

/** Lets the user move the timeline by dragging it with the mouse. */
function useDragToScroll(viewport: Viewport, onStart: () => void) {
  const dragStart = useRef<{ x: number; scrollLeft: number }>(undefined)
  const [isDragging, setDragging] = useState(false)
  return {
    'data-dragging': isDragging || undefined,
    onPointerDown: ({ pointerType, button, clientX, pointerId, target }: React.PointerEvent) => {
      const element = viewport.current
      const isMainMouseButton = pointerType === 'mouse' && button === 0
      const isOnControl = target instanceof Element && target.closest('button, input') !== null
      if (!element || !isMainMouseButton || isOnControl || element.scrollWidth <= element.clientWidth) return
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
