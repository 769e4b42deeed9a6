import { type RefObject, useEffect, useState } from 'react'

/** Whether an element is in view, or soon will be: no further away than so many pixels. */
export function useIsNear(element: RefObject<Element | null>, margin = 200): boolean {
  const [isNear, setNear] = useState(false)
  useEffect(() => {
    if (!element.current) return
    // Inside a scrolling list `rootMargin` would do nothing.
    const options: IntersectionObserverInit & { scrollMargin: string } = { scrollMargin: `${margin}px` }
    const sight = new IntersectionObserver((changes) => setNear(changes.at(-1)?.isIntersecting === true), options)
    sight.observe(element.current)
    return () => sight.disconnect()
  }, [element, margin])
  return isNear
}
