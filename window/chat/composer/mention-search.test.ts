import { beforeEach, expect, test } from 'vitest'
import type { SearchOptions, SearchResult } from '#shared/search.ts'
import { installFakeBridge } from '../../testing/fake-bridge.ts'
import { parseSearchDate, searchMentionSources } from './mention-search.ts'

const PREFIX = 'https://context.orvale.invalid/'

function searchResult(kind: SearchResult['kind'], id: string, rest: Partial<SearchResult> = {}): SearchResult {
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
const entryOfDay = (date: string) => searchResult('entry', `e-${date}`, { name: date, date })

let foundItems: SearchResult[]
let requestedSearches: SearchOptions[]
beforeEach(() => {
  foundItems = []
  requestedSearches = []
  installFakeBridge({
    'search:query': (options) => {
      requestedSearches.push(options)
      return { results: options.fromDate ? [entryOfDay(options.fromDate)] : foundItems, nextCursor: null }
    },
  })
})

/** Returns the titles of the suggestions. A status text is in parentheses. */
async function getSuggestions(query: string, ...place: [reflectionId?: string, day?: string]) {
  const suggestions = await searchMentionSources(query, ...place)
  return suggestions.map((item) => ('result' in item ? item.result.title : `(${item.status})`))
}

test('without a search text, the entry of the reflection comes first, then the newest items', async () => {
  foundItems = [...'abcdef'].map((id) => searchResult('moment', id))
  foundItems.splice(1, 0, entryOfDay('2026-03-05'))
  expect(await getSuggestions('', undefined, '2026-03-05')).toEqual(['Mar 5, 2026', 'a', 'b', 'c', 'd'])
  expect(await getSuggestions(' ')).toEqual(['a', 'Mar 5, 2026', 'b', 'c', 'd'])
})

test('a single character starts no search', async () => {
  expect(await getSuggestions('l')).toEqual(['(Type at least two characters to search.)'])
  expect(requestedSearches).toEqual([])
})

test('suggests only items that a message can link to, and never the current reflection', async () => {
  const repliedChat = { extra: { context_message_id: 'a1' } }
  foundItems = [
    searchResult('reflection', 'own', repliedChat),
    searchResult('reflection', 'unanswered', { extra: { context_message_id: null } }),
    searchResult('reflection', 'other', { ...repliedChat, name: '', matched_at: '2026-04-02T10:00:00Z' }),
    searchResult('thread', 'not/an/id'),
    searchResult('thread', 't1', { name: '' }),
  ]
  const suggestions = await searchMentionSources('la', 'own')
  expect(suggestions).toMatchObject([
    { result: { href: `${PREFIX}reflection/other/a1`, title: 'Untitled chat', dateLabel: 'Apr 2, 2026' } },
    { result: { href: `${PREFIX}thread/t1`, title: 'Untitled thread', excerpt: 'words' } },
  ])
  expect(suggestions[0]).not.toHaveProperty('result.excerpt', 'words')
})

test('for a date, the entry of that day comes before other matches', async () => {
  expect(await getSuggestions('lake')).toEqual(['(No matching sources.)'])
  expect(await getSuggestions('2025-05-04')).toEqual(['May 4, 2025'])
  foundItems = [searchResult('moment', 'm1', { name: 'It may rain' }), entryOfDay('2025-05-04')]
  expect(await getSuggestions('May 4, 2025')).toEqual(['May 4, 2025', 'It may rain'])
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
])('on March 1, 2026, "%s" means %s', (text, day) => {
  expect(parseSearchDate(text, new Date(2026, 2, 1, 9))).toBe(day)
})

test('shows a message if the search fails', async () => {
  installFakeBridge({
    'search:query': () => {
      throw new Error('locked')
    },
  })
  expect(await getSuggestions('lake')).toEqual(['(Couldn’t search your journal. Try again.)'])
})
