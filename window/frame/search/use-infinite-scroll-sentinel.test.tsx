// @vitest-environment happy-dom
import { useInfiniteQuery } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { installFakeBridge } from '../../testing/fake-bridge.ts'
import { showScreen } from '../../testing/show-screen.tsx'
import { useInfiniteScrollSentinel } from './use-infinite-scroll-sentinel.ts'

let isNear = true
const sights = new Set<Sight>()

/** Tells at once what it sees, and again when that changes, as the browser does. */
class Sight {
  constructor(readonly tell: (changes: object[]) => void) {}
  observe() {
    sights.add(this)
    queueMicrotask(() => this.look())
  }
  look = () => sights.has(this) && this.tell([{ isIntersecting: isNear }])
  disconnect = () => void sights.delete(this)
}

function scrollTo(end: 'near' | 'far') {
  isNear = end === 'near'
  for (const sight of sights) sight.look()
}

test('a page that failed is asked for again only when somebody comes back to the end', async () => {
  vi.stubGlobal('IntersectionObserver', Sight)
  installFakeBridge()
  const asked: number[] = []
  const List = () => {
    const list = useInfiniteQuery({
      queryKey: ['pages'],
      queryFn: ({ pageParam }) => {
        asked.push(pageParam)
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
  const screen = showScreen(<List />)
  await screen.reads('It failed')
  await new Promise((later) => setTimeout(later, 50))
  expect(asked).toEqual([0, 1, 2])
  scrollTo('far')
  expect(asked).toHaveLength(3)
  scrollTo('near')
  await vi.waitFor(() => expect(asked).toEqual([0, 1, 2, 2]))
})
