import { beforeEach, expect, test } from 'vitest'
import type { SearchOptions, SearchResult } from '#shared/search.ts'
import { installFakeBridge } from '../../testing/fake-bridge.ts'
import { parseSearchDate, searchMentionSources } from './mention-search.ts'

const PREFIX = 'https://context.orvale.invalid/'

function result(kind: SearchResult['kind'], id: string, rest: Partial<SearchResult> = {}): SearchResult {
  return {
    id,
    kind,
    name: id,
    date: '2026-03-01',
    type: '',
    updated_at: '',
    excerpt: 'words',
    matched_role: null,
    matched_at: null,
    ...rest,
  }
}
const entry = (date: string) => result('entry', `e-${date}`, { name: date, date })

let found: SearchResult[]
let asked: SearchOptions[]
beforeEach(() => {
  found = []
  asked = []
  installFakeBridge({
    'search:query': (options) => {
      asked.push(options)
      return { results: options.fromDate ? [entry(options.fromDate)] : found, nextCursor: null }
    },
  })
})

/** The titles that are offered, or the one line that stands in their place. */
async function offer(query: string, ...place: [reflectionId?: string, day?: string]) {
  const suggestions = await searchMentionSources(query, ...place)
  return suggestions.map((item) => ('result' in item ? item.result.title : `(${item.status})`))
}

test('without a word, the day of the reflection comes first and then what is new', async () => {
  found = [...'abcdef'].map((id) => result('moment', id))
  found.splice(1, 0, entry('2026-03-05'))
  expect(await offer('', undefined, '2026-03-05')).toEqual(['Mar 5, 2026', 'a', 'b', 'c', 'd'])
  expect(await offer(' ')).toEqual(['a', 'Mar 5, 2026', 'b', 'c', 'd'])
})

test('one letter asks for nothing', async () => {
  expect(await offer('l')).toEqual(['(Type at least two characters to search.)'])
  expect(asked).toEqual([])
})

test('only what a link can lead to is offered, and never the reflection itself', async () => {
  const answered = { extra: { context_message_id: 'a1' } }
  found = [
    result('reflection', 'own', answered),
    result('reflection', 'unanswered', { extra: { context_message_id: null } }),
    result('reflection', 'other', { ...answered, name: '', matched_at: '2026-04-02T10:00:00Z' }),
    result('thread', 'not/an/id'),
    result('thread', 't1', { name: '' }),
  ]
  const suggestions = await searchMentionSources('la', 'own')
  expect(suggestions).toMatchObject([
    { result: { href: `${PREFIX}reflection/other/a1`, title: 'Untitled chat', dateLabel: 'Apr 2, 2026' } },
    { result: { href: `${PREFIX}thread/t1`, title: 'Untitled thread', excerpt: 'words' } },
  ])
  expect(suggestions[0]).not.toHaveProperty('result.excerpt', 'words')
})

test('a date leads to its day, before all that holds its words', async () => {
  expect(await offer('lake')).toEqual(['(No matching sources.)'])
  expect(await offer('2025-05-04')).toEqual(['May 4, 2025'])
  found = [result('moment', 'm1', { name: 'It may rain' }), entry('2025-05-04')]
  expect(await offer('May 4, 2025')).toEqual(['May 4, 2025', 'It may rain'])
})

test.each([
  ['Today', '2026-03-01'],
  ['yesterday', '2026-02-28'],
  ['May 4, 2025', '2025-05-04'],
  ['may 4 2027', '2027-05-04'],
  ['Mar 1', '2026-03-01'],
  ['December 31', '2025-12-31'],
  ['Feb 29', '2024-02-29'],
  ['Feb 30', undefined],
  ['lake', undefined],
])('on March 1, 2026, "%s" is the day %s', (text, day) => {
  expect(parseSearchDate(text, new Date(2026, 2, 1, 9))).toBe(day)
})

test('a search that fails says so', async () => {
  installFakeBridge({
    'search:query': () => {
      throw new Error('locked')
    },
  })
  expect(await offer('lake')).toEqual(['(Couldn’t search your journal. Try again.)'])
})
