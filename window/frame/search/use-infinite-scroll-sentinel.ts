import { useEffect, useState } from 'react'

interface InfiniteScroll {
  hasNextPage: boolean
  isFetchingNextPage: boolean
  isFetchNextPageError: boolean
  fetchNextPage: () => unknown
  /** How far ahead of the list's end the next page is asked for. */
  scrollMargin?: string
}

/** Answers the `ref` of an element after the last row. When it comes near, the next page is fetched. */
export function useInfiniteScrollSentinel(options: InfiniteScroll) {
  const { hasNextPage, isFetchingNextPage, isFetchNextPageError, fetchNextPage, scrollMargin = '200px' } = options
  const [element, setElement] = useState<HTMLElement | null>(null)
  useEffect(() => {
    if (!element || !hasNextPage || isFetchingNextPage) return
    // Inside a scrolling list `rootMargin` would do nothing.
    const margin: IntersectionObserverInit & { scrollMargin: string } = { scrollMargin }
    // The end of a page that failed is still near. Whoever comes back to it tries once more.
    let mayFetch = !isFetchNextPageError
    const sight = new IntersectionObserver((changes) => {
      const isNear = changes.some(({ isIntersecting }) => isIntersecting)
      if (isNear && mayFetch) fetchNextPage()
      mayFetch ||= !isNear
    }, margin)
    sight.observe(element)
    return () => sight.disconnect()
  }, [element, hasNextPage, isFetchingNextPage, isFetchNextPageError, fetchNextPage, scrollMargin])
  return setElement
}
