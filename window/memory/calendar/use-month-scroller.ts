import { type RefObject, useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { prefersReducedMotion } from '../../ui/motion.ts'
import { clampMonth } from './months.ts'

/** As a part of a month: from here on a scroll means the next one. Browsers would want half, which is many turns of a wheel. */
const MEANT = 0.08

/**
 * A scrolling list in which each month is exactly as high as the list, and which always comes to rest on the top of a
 * month: after a scroll, a jump, and when its size changes.
 */
export function useMonthScroller(initialMonth: number) {
  const scroller = useRef<HTMLDivElement>(null)
  const [month, setMonth] = useState(initialMonth)
  const latest = useRef(initialMonth)
  // Where the list rested last: in view until it rests again.
  const [restedMonth, setRestedMonth] = useState(initialMonth)
  const height = useRef(0)
  const scrolled = useRef({ place: initialMonth, isDown: true })
  // Each jump is a new one, also to the month in view.
  const [jump, setJump] = useState({ to: initialMonth })

  const restOn = (index: number, behavior: ScrollBehavior) => {
    scroller.current?.scrollTo({ top: index * height.current, behavior })
  }
  const fit = useEffectEvent(() => {
    height.current = heightOf(scroller)
    restOn(latest.current, 'instant')
  })
  useLayoutEffect(() => {
    latest.current = jump.to
    fit()
  }, [jump])
  useEffect(() => {
    if (!scroller.current) return
    const sizes = new ResizeObserver(() => fit())
    sizes.observe(scroller.current)
    return () => sizes.disconnect()
  }, [])

  /** In months. While the window is being resized, the place still belongs to the size before, and there is none. */
  const readPlace = () => {
    if (!scroller.current || !height.current || heightOf(scroller) !== height.current) return
    return scroller.current.scrollTop / height.current
  }
  const goTo = useCallback((index: number) => {
    const to = clampMonth(index)
    latest.current = to
    setMonth(to)
    setRestedMonth(to)
    setJump({ to })
  }, [])

  return {
    scroller,
    month,
    restedMonth,
    goTo,
    scrollerProps: {
      ref: scroller,
      onScroll() {
        const place = readPlace()
        if (place === undefined) return
        scrolled.current = { place, isDown: place > scrolled.current.place }
        latest.current = clampMonth(Math.round(place))
        setMonth(latest.current)
      },
      onScrollEnd() {
        const place = readPlace()
        if (place === undefined) return
        const target = clampMonth(scrolled.current.isDown ? Math.ceil(place - MEANT) : Math.floor(place + MEANT))
        if (Math.abs(place - target) * height.current <= 0.5) setRestedMonth(target)
        else restOn(target, prefersReducedMotion() ? 'instant' : 'smooth')
      },
    },
  }
}

/** With its fractions of a pixel, which add up over thousands of months. */
const heightOf = (scroller: RefObject<HTMLElement | null>) => scroller.current?.getBoundingClientRect().height ?? 0
