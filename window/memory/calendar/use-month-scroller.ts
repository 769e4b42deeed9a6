import { type RefObject, useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { prefersReducedMotion } from '../../ui/motion.ts'
import { clampMonth } from './months.ts'

/**
 * How far the user must scroll to get to the next month, as a fraction of a month. The browser's own snapping requires
 * half a month, which takes many turns of the mouse wheel.
 */
const SNAP_THRESHOLD = 0.08

/**
 * Controls a scrolling list in which each month exactly fills the visible height. The list always stops at the top of a
 * month: after scrolling, after a jump, and when its size changes.
 */
export function useMonthScroller(initialMonth: number) {
  const scroller = useRef<HTMLDivElement>(null)
  const [month, setMonth] = useState(initialMonth)
  // The month at which the list last stopped. While the user scrolls on, it can still be partly in view.
  const [settledMonth, setSettledMonth] = useState(initialMonth)
  const lastScroll = useRef({ position: initialMonth, isDown: true })
  const { latestMonth, monthHeight, readPosition, scrollToMonth, jumpToMonth } = useScrollPosition(
    scroller,
    initialMonth,
  )

  const goTo = useCallback(
    (index: number) => {
      const newMonth = clampMonth(index)
      setMonth(newMonth)
      setSettledMonth(newMonth)
      jumpToMonth(newMonth)
    },
    [jumpToMonth],
  )

  return {
    scroller,
    month,
    settledMonth,
    goTo,
    scrollerProps: {
      ref: scroller,
      onScroll() {
        const position = readPosition()
        if (position === undefined) return
        lastScroll.current = { position, isDown: position > lastScroll.current.position }
        latestMonth.current = clampMonth(Math.round(position))
        setMonth(latestMonth.current)
      },
      onScrollEnd() {
        const position = readPosition()
        if (position === undefined) return
        const target = findMonthToStopAt(position, lastScroll.current.isDown)
        const distanceInPixels = Math.abs(position - target) * monthHeight.current
        if (distanceInPixels <= 0.5) setSettledMonth(target)
        else scrollToMonth(target, prefersReducedMotion() ? 'instant' : 'smooth')
      },
    },
  }
}

function findMonthToStopAt(position: number, isScrollingDown: boolean): number {
  return clampMonth(isScrollingDown ? Math.ceil(position - SNAP_THRESHOLD) : Math.floor(position + SNAP_THRESHOLD))
}

/**
 * Reads and changes the scroll position, in months. When the size of the list changes, scrolls back to the top of
 * `latestMonth`.
 */
function useScrollPosition(scroller: RefObject<HTMLElement | null>, initialMonth: number) {
  const latestMonth = useRef(initialMonth)
  const monthHeight = useRef(0)
  // Each jump sets a new object, so that the effect below also runs for a jump to the month in view.
  const [jumpTarget, setJumpTarget] = useState({ month: initialMonth })
  const jumpToMonth = useCallback((month: number) => {
    latestMonth.current = month
    setJumpTarget({ month })
  }, [])

  const scrollToMonth = (index: number, behavior: ScrollBehavior) => {
    scroller.current?.scrollTo({ top: index * monthHeight.current, behavior })
  }
  const alignToMonth = useEffectEvent(() => {
    monthHeight.current = measureExactHeight(scroller)
    scrollToMonth(latestMonth.current, 'instant')
  })
  useLayoutEffect(() => {
    latestMonth.current = jumpTarget.month
    alignToMonth()
  }, [jumpTarget])
  useEffect(() => {
    if (!scroller.current) return
    const resizeObserver = new ResizeObserver(() => alignToMonth())
    resizeObserver.observe(scroller.current)
    return () => resizeObserver.disconnect()
  }, [scroller])

  /**
   * Returns the scroll position in months. Returns undefined while the window is being resized, because the scroll
   * position doesn't match the new height of a month yet.
   */
  const readPosition = () => {
    const isResizing = measureExactHeight(scroller) !== monthHeight.current
    if (!scroller.current || !monthHeight.current || isResizing) return
    return scroller.current.scrollTop / monthHeight.current
  }
  return { latestMonth, monthHeight, readPosition, scrollToMonth, jumpToMonth }
}

/** Returns the height with fractions of a pixel. Without them, the error would add up over thousands of months. */
function measureExactHeight(scroller: RefObject<HTMLElement | null>): number {
  return scroller.current?.getBoundingClientRect().height ?? 0
}
