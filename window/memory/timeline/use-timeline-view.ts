import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { prefersReducedMotion } from '../../ui/motion.ts'
import { dayIndexOf } from './days.ts'
import type { TimelineItems } from './items.ts'
import { type TimelineScale, timelineScale } from './scale.ts'

/** Each is a new object, also when the same day is asked for again. */
export interface TimelineFocusRequest {
  dateKey: DayKey
}

/** What the list of moments is open for. */
export type TimelineSelection = { day: number } | { markerId: string } | null

interface View {
  width: number
  height: number
  /** 0 shows everything, 1 each day. */
  zoom: number
  scrollLeft: number
  /** How often the view was moved by anything but scrolling. */
  moves: number
}

export const ZOOM_STEP = 0.16
const ZOOM_MS = 240
const ZOOM_PER_PIXEL = 0.0025
const LINE_PIXELS = 16

interface TimelineViewOptions {
  items: TimelineItems
  active: boolean
  focusRequest: TimelineFocusRequest | undefined
}

/**
 * Which part of the time the viewport shows. A day stays where it is while everything around it spreads out: the one under
 * the pointer, or the one in the middle.
 */
export function useTimelineView({ items: { dated }, active, focusRequest }: TimelineViewOptions) {
  const viewport = useRef<HTMLElement>(null)
  const [view, setView] = useState<View>({ width: 0, height: 0, zoom: 0, scrollLeft: 0, moves: 0 })
  const [selection, setSelection] = useState<TimelineSelection>(null)
  const latest = useRef(view)
  const frame = useRef(0)

  const firstDay = dated[0]?.day ?? 0
  const lastDay = dated.at(-1)?.day ?? firstDay
  const canZoom = lastDay > firstDay
  const { width, zoom, scrollLeft, moves } = view
  const scale = useMemo(() => timelineScale(firstDay, lastDay, width, zoom), [firstDay, lastDay, width, zoom])

  const change = (part: Partial<View>) => {
    latest.current = { ...latest.current, ...part }
    setView(latest.current)
  }
  /** Shows the day at `x` within the viewport. */
  const show = (day: number, x: number, part: Partial<View>) => {
    const next = { ...latest.current, ...part }
    const nextScale = timelineScale(firstDay, lastDay, next.width, next.zoom)
    const limit = nextScale.width - next.width
    change({ ...part, scrollLeft: clamp(nextScale.xForDay(day) - x, 0, limit), moves: next.moves + 1 })
  }
  const dayAt = (x: number) => {
    const { width, zoom, scrollLeft } = latest.current
    return timelineScale(firstDay, lastDay, width, zoom).dayAtX(scrollLeft + x)
  }
  const stopAnimation = () => cancelAnimationFrame(frame.current)

  const zoomTo = (wanted: number, x = latest.current.width / 2) => {
    stopAnimation()
    setSelection(null)
    show(dayAt(x), x, { zoom: clamp(wanted, 0, 1) })
  }
  const zoomBy = (step: number) => {
    stopAnimation()
    setSelection(null)
    const from = latest.current.zoom
    const to = clamp(from + step, 0, 1)
    const x = latest.current.width / 2
    const day = dayAt(x)
    const start = performance.now()
    const advance = (now: number) => {
      const part = prefersReducedMotion() ? 1 : clamp((now - start) / ZOOM_MS, 0, 1)
      show(day, x, { zoom: from + (to - from) * (1 - (1 - part) ** 2) })
      if (part < 1) frame.current = requestAnimationFrame(advance)
    }
    advance(start)
  }

  const measure = useEffectEvent(() => {
    const { clientWidth = 0, clientHeight = 0 } = viewport.current ?? {}
    const { width, height } = latest.current
    if (clientWidth === 0 || (clientWidth === width && clientHeight === height)) return
    const size = { width: clientWidth, height: clientHeight }
    if (width === 0) change(size)
    else show(dayAt(width / 2), clientWidth / 2, size)
  })
  const hasAxis = dated.length > 0
  useLayoutEffect(() => {
    if (!active || !hasAxis || !viewport.current) return
    measure()
    const sizes = new ResizeObserver(() => measure())
    sizes.observe(viewport.current)
    return () => sizes.disconnect()
  }, [active, hasAxis])

  // Only now is the canvas as wide as the new place needs it.
  useLayoutEffect(() => {
    if (active && viewport.current) viewport.current.scrollLeft = latest.current.scrollLeft
  }, [moves, active])

  const focus = useEffectEvent(({ dateKey }: TimelineFocusRequest) => {
    stopAnimation()
    const day = dayIndexOf(dateKey) ?? lastDay
    show(day, latest.current.width / 2, { zoom: canZoom ? 1 : latest.current.zoom })
    if (dated.some((item) => item.day === day)) setSelection({ day })
  })
  const handled = useRef<TimelineFocusRequest>(undefined)
  const isReady = active && width > 0
  useLayoutEffect(() => {
    if (!isReady || !focusRequest || focusRequest === handled.current) return
    handled.current = focusRequest
    focus(focusRequest)
  }, [isReady, focusRequest])

  useEffect(() => {
    if (!active) return
    return () => {
      cancelAnimationFrame(frame.current)
      setSelection(null)
    }
  }, [active])

  const turnWheel = useEffectEvent((event: WheelEvent) => {
    const { deltaX, deltaY, deltaMode, ctrlKey, shiftKey, metaKey } = event
    if (!canZoom || ctrlKey || shiftKey || metaKey || Math.abs(deltaX) >= Math.abs(deltaY)) return
    const { zoom, height } = latest.current
    const unit = [1, LINE_PIXELS, height][deltaMode] ?? 1
    const next = clamp(zoom + deltaY * unit * ZOOM_PER_PIXEL, 0, 1)
    if (next === zoom || !viewport.current) return
    event.preventDefault()
    zoomTo(next, event.clientX - viewport.current.getBoundingClientRect().left)
  })
  useEffect(() => {
    const element = viewport.current
    if (!active || !hasAxis || !element) return
    const listen = (event: WheelEvent) => turnWheel(event)
    element.addEventListener('wheel', listen, { passive: false })
    return () => element.removeEventListener('wheel', listen)
  }, [active, hasAxis])

  const drag = useDrag(viewport, () => {
    stopAnimation()
    setSelection(null)
  })
  return {
    viewportProps: {
      ref: viewport as RefObject<HTMLDivElement | null>,
      onScroll: () => {
        const place = viewport.current?.scrollLeft ?? 0
        // The browser also tells of the scrolling that was asked for here, and keeps no fractions of a pixel.
        if (active && Math.abs(place - latest.current.scrollLeft) >= 1) change({ scrollLeft: place })
      },
      ...drag,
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

/** The mouse pulls the time along. */
function useDrag(viewport: RefObject<HTMLElement | null>, onStart: () => void) {
  const start = useRef<{ x: number; scrollLeft: number }>(undefined)
  const [isDragging, setDragging] = useState(false)
  return {
    'data-dragging': isDragging || undefined,
    onPointerDown: ({ pointerType, button, clientX, pointerId, target }: React.PointerEvent) => {
      const element = viewport.current
      if (!element || pointerType !== 'mouse' || button !== 0 || element.scrollWidth <= element.clientWidth) return
      if (target instanceof Element && target.closest('button, input')) return
      onStart()
      element.setPointerCapture(pointerId)
      start.current = { x: clientX, scrollLeft: element.scrollLeft }
      setDragging(true)
    },
    onPointerMove: ({ clientX }: React.PointerEvent) => {
      if (start.current && viewport.current) {
        viewport.current.scrollLeft = start.current.scrollLeft + start.current.x - clientX
      }
    },
    onLostPointerCapture: () => {
      start.current = undefined
      setDragging(false)
    },
  }
}

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))
