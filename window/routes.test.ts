// @vitest-environment happy-dom
import { createMemoryHistory, createRouter } from '@tanstack/react-router'
import { expect, test } from 'vitest'
import { routeTree } from './routes.tsx'

// Each row gives a URL, the path it must end at after redirects, and the search parameters that
// survive the checks. "7" and "[1]" are dropped because the router parses them as JSON into a
// number and an array, not strings. "constructor" finds nothing because the filters are in a Map,
// which has no inherited keys.
test.each([
  ['/', '/home', {}],
  ['/threads/WORK', '/threads', {}],
  ['/threads/WORK/t1', '/thread/t1', {}],
  ['/home?peekMomentId=m&peekThreadId=7', '/home', { peekMomentId: 'm' }],
  [
    '/journal?date=2024-05-01&reflect=open&peekMomentId=m',
    '/journal',
    { date: '2024-05-01', reflect: 'open', peekMomentId: 'm' },
  ],
  ['/journal?date=&reflect=yes', '/journal', {}],
  ['/synthesis?period=2024-12&filter=time', '/synthesis', { period: '2024-12', filter: 'period' }],
  ['/synthesis?period=2024-13&filter=constructor&q=', '/synthesis', {}],
  [`/synthesis?q=${'a'.repeat(250)}`, '/synthesis', { q: 'a'.repeat(200) }],
  ['/settings?section=development', '/settings', { section: 'development' }],
  ['/settings?section=secrets', '/settings', {}],
  ['/reflect?id=c&messageId=[1]', '/reflect', { id: 'c' }],
])('the URL %s opens %s with the search parameters %j', async (url, path, search) => {
  const router = createRouter({ routeTree, history: createMemoryHistory({ initialEntries: [url] }) })
  await router.load()
  expect(router.state.location.pathname).toBe(path)
  // The deepest match also carries its parents' parameters. The JSON round trip drops keys set to
  // undefined, the parsers' mark for a rejected value.
  expect(JSON.parse(JSON.stringify(router.state.matches.at(-1)?.search))).toEqual(search)
})
