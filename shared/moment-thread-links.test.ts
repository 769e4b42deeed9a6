import { expect, test } from 'vitest'
import {
  createMomentThreadHref,
  MOMENT_THREAD_LINK_ORIGIN as origin,
  parseMomentThreadHref,
  stripMomentThreadLinksFromMarkdown,
} from './moment-thread-links.ts'

const ids = (count: number) => Array.from({ length: count }, (_, index) => `t${index}`)
const query = (names: string[]) => names.map((name) => `id=${name}`).join('&')

test.each([
  ['one thread, named three times', `${origin}/?id=a&id=a&id=a`, ['a']],
  ['as many as we write', `${origin}/?${query(ids(32))}`, ids(32)],
  ['more than we write', `${origin}/?${query(ids(33))}`, null],
  ['another parameter', `${origin}/?id=a&ref=b`, null],
  ['a blank id', `${origin}/?id=a&id=%20`, null],
  ['an id that is too long', `${origin}/?id=${'a'.repeat(129)}`, null],
  ['a fragment', `${origin}/?id=a#b`, null],
  ['another path', `${origin}/b?id=a`, null],
  ['no thread', `${origin}/`, null],
  ['another host', 'https://thread.example.org/?id=a', null],
  ['no address', 'a thread', null],
])('a link to %s', (_case, href, threads) => {
  expect(parseMomentThreadHref(href)).toEqual(threads)
})

test('what is written is read again', () => {
  expect(parseMomentThreadHref(createMomentThreadHref([' a b ', '', null, 'a b', 'c&d']) ?? '')).toEqual(['a b', 'c&d'])
  expect(parseMomentThreadHref(createMomentThreadHref(ids(40)) ?? '')).toEqual(ids(32))
  expect(createMomentThreadHref(['', 7])).toBeNull()
})

test('without its links to threads a text keeps its words, their escapes and its other links', () => {
  const markdown = `[Ana \\[A.\\]](${origin}/?id=a&id=b) and *[Jo](${origin}/?id=c)* at [home](https://example.org).`
  expect(stripMomentThreadLinksFromMarkdown(markdown)).toBe('Ana \\[A.\\] and *Jo* at [home](https://example.org).')
})
