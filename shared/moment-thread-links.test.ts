import { expect, test } from 'vitest'
import {
  createMomentThreadHref,
  MOMENT_THREAD_LINK_ORIGIN as origin,
  parseMomentThreadHref,
  stripMomentThreadLinksFromMarkdown,
} from './moment-thread-links.ts'

const ids = (count: number) => Array.from({ length: count }, (_, index) => `t${index}`)
const query = (threadIds: string[]) => threadIds.map((id) => `id=${id}`).join('&')

test.each([
  ['the same thread three times', `${origin}/?id=a&id=a&id=a`, ['a']],
  ['the maximum number of threads', `${origin}/?${query(ids(32))}`, ids(32)],
  ['too many threads', `${origin}/?${query(ids(33))}`, null],
  ['another parameter', `${origin}/?id=a&ref=b`, null],
  ['an empty id', `${origin}/?id=a&id=%20`, null],
  ['an id that is too long', `${origin}/?id=${'a'.repeat(129)}`, null],
  ['a fragment', `${origin}/?id=a#b`, null],
  ['another path', `${origin}/b?id=a`, null],
  ['no thread', `${origin}/`, null],
  ['another host', 'https://thread.example.org/?id=a', null],
  ["a text that isn't a URL", 'a thread', null],
])('parses a link with %s', (_case, href, threadIds) => {
  expect(parseMomentThreadHref(href)).toEqual(threadIds)
})

test('reads the ids of the links that it creates', () => {
  expect(parseMomentThreadHref(createMomentThreadHref([' a b ', '', null, 'a b', 'c&d']) ?? '')).toEqual(['a b', 'c&d'])
  expect(parseMomentThreadHref(createMomentThreadHref(ids(40)) ?? '')).toEqual(ids(32))
  expect(createMomentThreadHref(['', 7])).toBeNull()
})

test('removes links to threads, but keeps their text with its escapes and all other links', () => {
  const markdown = `[Ana \\[A.\\]](${origin}/?id=a&id=b) and *[Jo](${origin}/?id=c)* at [home](https://example.org).`
  expect(stripMomentThreadLinksFromMarkdown(markdown)).toBe('Ana \\[A.\\] and *Jo* at [home](https://example.org).')
})
