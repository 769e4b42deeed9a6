// @vitest-environment happy-dom
import { useInfiniteQuery } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { installFakeBridge } from '../../testing/fake-bridge.ts'
import { renderScreen } from '../../testing/render-screen.tsx'
import { useInfiniteScrollSentinel } from './use-infinite-scroll-sentinel.ts'

let isEndVisible = true
const observers = new Set<FakeIntersectionObserver>()

/**
 * Like the browser's class, reports immediately whether the observed element is visible, and again after each change.
 */
class FakeIntersectionObserver {
  constructor(readonly callback: (changes: object[]) => void) {}
  observe() {
    observers.add(this)
    queueMicrotask(() => this.reportVisibility())
  }
  reportVisibility = () => observers.has(this) && this.callback([{ isIntersecting: isEndVisible }])
  disconnect = () => void observers.delete(this)
}

function scrollTo(end: 'near' | 'far') {
  isEndVisible = end === 'near'
  for (const observer of observers) observer.reportVisibility()
}

test('requests a failed page again only after the user has scrolled away from the end and back', async () => {
  vi.stubGlobal('IntersectionObserver', FakeIntersectionObserver)
  installFakeBridge()
  const requestedPages: number[] = []
  const List = () => {
    const list = useInfiniteQuery({
      queryKey: ['pages'],
      queryFn: ({ pageParam }) => {
        requestedPages.push(pageParam)
        if (pageParam > 1) throw new Error('broken')
        return pageParam
      },
      initialPageParam: 0,
      getNextPageParam: (page) => page + 1,
      retry: false,
    })
    const sentinel = useInfiniteScrollSentinel(list)
    return <p ref={sentinel}>{list.isFetchNextPageError && !list.isFetching ? 'It failed' : 'It goes on'}</p>
  }
  const screen = renderScreen(<List />)
  await screen.waitForText('It failed')
  await new Promise((later) => setTimeout(later, 50))
  expect(requestedPages).toEqual([0, 1, 2])
  scrollTo('far')
  expect(requestedPages).toHaveLength(3)
  scrollTo('near')
  await vi.waitFor(() => expect(requestedPages).toEqual([0, 1, 2, 2]))
})
