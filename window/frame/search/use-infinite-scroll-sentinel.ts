import { useEffect, useState } from 'react'

interface InfiniteScroll {
  hasNextPage: boolean
  isFetchingNextPage: boolean
  isFetchNextPageError: boolean
  fetchNextPage: () => unknown
  /** The next page is requested when the end of the list is this close to the visible area. A CSS length. */
  scrollMargin?: string
}

/**
 * Loads the next page of a list when the user scrolls near its end. Returns a `ref` for an element after the last row.
 */
export function useInfiniteScrollSentinel(options: InfiniteScroll) {
  const { hasNextPage, isFetchingNextPage, isFetchNextPageError, fetchNextPage, scrollMargin = '200px' } = options
  const [element, setElement] = useState<HTMLElement | null>(null)
  useEffect(() => {
    if (!element || !hasNextPage || isFetchingNextPage) return
    // Use `scrollMargin`, because `rootMargin` has no effect inside a scrolling list. TypeScript doesn't know this
    // option yet.
    const observerOptions: IntersectionObserverInit & { scrollMargin: string } = { scrollMargin }
    // After an error, the end of the list is still visible. Wait until the user has scrolled away from it and back, or
    // the failing request would be repeated without end.
    let mustLeaveEndFirst = isFetchNextPageError
    const observer = new IntersectionObserver((entries) => {
      const isNearEnd = entries.some(({ isIntersecting }) => isIntersecting)
      if (!isNearEnd) mustLeaveEndFirst = false
      else if (!mustLeaveEndFirst) fetchNextPage()
    }, observerOptions)
    observer.observe(element)
    return () => observer.disconnect()
  }, [element, hasNextPage, isFetchingNextPage, isFetchNextPageError, fetchNextPage, scrollMargin])
  return setElement
}
