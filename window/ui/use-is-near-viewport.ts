import { type RefObject, useEffect, useState } from 'react'

/** Returns whether an element is visible, or would be after scrolling by at most `margin` pixels. */
export function useIsNearViewport(element: RefObject<Element | null>, margin = 200): boolean {
  const [isNear, setNear] = useState(false)
  useEffect(() => {
    if (!element.current) return
    // The usual `rootMargin` has no effect inside a scrolling list.
    const options: IntersectionObserverInit & { scrollMargin: string } = { scrollMargin: `${margin}px` }
    const observer = new IntersectionObserver((changes) => setNear(changes.at(-1)?.isIntersecting === true), options)
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [element, margin])
  return isNear
}
