import { beforeEach, describe, expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { createMomentThreadHref } from '#shared/moment-thread-links.ts'
import type { SearchOptions } from '#shared/search.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { searchJournal } from './search.ts'

useTestJournal()

let entryId: string
beforeEach(() => {
  entryId = addRow('entries', { entry_date: '2020-01-01', is_finished: true })
})

const search = async (term: string, options: Partial<SearchOptions> = {}) =>
  (await searchJournal({ term, ...options })).results
const searchNames = async (term: string, options: Partial<SearchOptions> = {}) =>
  (await search(term, options)).map(({ kind, name }) => `${kind} ${name}`)

const addEntry = (entry_date: string, text: string, caption = '') => {
  const blocks = [
    {
      id: 'dad-block',
      type: 'paragraph',
      props: { textColor: 'default' },
      content: [{ type: 'text', text, styles: {} }],
    },
    { id: 'image', type: 'image', props: { caption } },
  ]
  return addRow('entries', { entry_date, content: JSON.stringify(blocks), is_finished: false })
}
const addMoment = (name: string, moment = {}) =>
  addRow('moments', { entry_id: entryId, name, date: '2020-01-01', ...moment })
const addMessage = (chat_id: string, content: string, message = {}) =>
  addRow('chat_messages', { chat_id, content, ...message })

test('sorts matching names before moments, messages and entries, and returns each result once', async () => {
  addEntry('2026-03-01', 'By the lake')
  addMoment('Swimming', { summary: 'In the lake' })
  addRow('threads', { name: 'The Lake House', type: 'INTEREST', updated_at: '2026-01-01T00:00:00.000Z' })
  const titled = addRow('chats', { name: 'About the lake' })
  addMessage(titled, 'The lake', { updated_at: '2026-01-01T00:00:00.000Z' })
  const reply = addMessage(titled, 'An answer', { role: 'assistant', updated_at: '2026-01-02T00:00:00.000Z' })
  const chat = addRow('chats', { name: 'Plans' })
  const best = addMessage(chat, 'Lake! To [the lake](citation:S1)', { role: 'assistant' })
  addMessage(chat, 'Perhaps we could go to some lake or other in the summer')
  addMessage(chat, 'The lake', { message_kind: 'trigger' })

  expect(await searchNames('lake')).toEqual([
    'reflection About the lake',
    'thread The Lake House',
    'moment Swimming',
    'reflection Plans',
    'entry 2026-03-01',
  ])
  const [byTitle, thread, , byMessage, day] = await search('lake')
  expect(byTitle).toMatchObject({ excerpt: 'An answer', extra: { context_message_id: reply } })
  expect(thread).toMatchObject({ excerpt: 'Interest', type: 'INTEREST' })
  expect(byMessage).toMatchObject({
    excerpt: 'Lake! To the lake',
    matched_role: 'assistant',
    extra: { context_message_id: best },
  })
  expect(day).toMatchObject({ type: 'draft', excerpt: 'By the lake', extra: { entry_date: '2026-03-01' } })
  expect(await searchNames('interest')).toEqual(['thread The Lake House'])
  expect(await searchNames('lake', { fromDate: '2026-01-02', toDate: '2026-01-02' })).toEqual([
    'reflection About the lake',
  ])
})

test('a thread with exactly the searched name comes before reflections about it', async () => {
  addRow('chats', { name: 'About Zoé' })
  addRow('threads', { name: 'Zoéline' })
  addRow('threads', { name: 'Zoé' })
  expect(await searchNames('zoé')).toEqual(['thread Zoé', 'reflection About Zoé', 'thread Zoéline'])
  const { results, nextCursor } = await searchJournal({ term: 'zoé', limit: 1 })
  expect(results).toMatchObject([{ name: 'Zoé' }])
  expect(await searchNames('zoé', { cursor: nextCursor ?? '' })).toEqual(['reflection About Zoé', 'thread Zoéline'])
})

describe('searches visible text only, and no markup', () => {
  beforeEach(() => {
    const href = createMomentThreadHref(['bed00012-0f4e-4a61-9d5b-6a3f0c8e2b17'])
    addMoment('Linked', { content: `With [Ana](${href})` })
    addMoment('Plain', { content: 'In bed by 12 with a thread', summary: 'A bed' })
    addEntry('2026-03-01', 'Said "no\\way": 50% of it', 'Down by the sea')
  })
  test.each([
    ['text', []],
    ['dad', []],
    ['default', []],
    ['"no\\way', ['entry 2026-03-01']],
    ['50%', ['entry 2026-03-01']],
    ['5_%', []],
    ['the SEA', ['entry 2026-03-01']],
    ['2026-03', ['entry 2026-03-01']],
    ['bed', ['moment Plain']],
    ['12', ['moment Plain']],
    ['thread', []],
    ['linked', ['moment Linked']],
  ])('"%s"', async (term, found) => expect(await searchNames(term)).toEqual(found))
})

test.each([
  ['Café', 'cafe'],
  ['Übung', 'übung'],
  ['Phở', 'PHO'],
  ['Kraków', 'krakow'],
  ['İstanbul', 'İstanbul'],
  ['İstanbul', 'istanbul'],
  ['Isparta', 'ısparta'],
  ['Άγιος', 'άγιος'],
  ['Λύκος', 'ΛΎΚΟΣ'],
  ['Москва', 'москва'],
  ['दोस्त', 'दोस्त'],
  ['की', 'की'],
  ['வானிலை', 'வானிலை'],
  ['ไปเที่ยว', 'ไปเที่ยว'],
  ['שלום', 'שלום'],
  ['مدرسة', 'مدرسة'],
  ['한국', '한국'],
  ['東京', '東京'],
  ['أحمد', 'أحمد'],
  ['שָׁלוֹם', 'שָׁלוֹם'],
  ['μα', 'μα'],
  ['\u09b8\u09ae\u09df', '\u09b8\u09ae\u09df'],
  ['\u09b8\u09ae\u09df', '\u09b8\u09ae\u09af\u09bc'],
  ['\u09b8\u09ae\u09af\u09bc', '\u09b8\u09ae\u09df'],
  ['Mr.\xa0O’Hara', "mr. o'hara"],
])('finds "%s" by "%s" in the text of threads, moments and entries', async (written, typed) => {
  addRow('threads', { name: `1 ${written}` })
  addMoment('Found', { summary: `1 ${written}` })
  addEntry('2026-03-01', `1 ${written}`)
  addEntry('2026-03-02', 'दासता Cave Übel Москит μια')
  expect(await searchNames(typed)).toEqual([`thread 1 ${written}`, 'moment Found', 'entry 2026-03-01'])
})

test.each(['relevance', 'newest', 'oldest'] as const)(
  'returns each result once, page by page, sorted by %s',
  async (sort) => {
    for (let day = 10; day < 16; day++) {
      addEntry(`2026-03-${day}`, 'Rain')
      addMoment(`Rain ${day}`, { date: `2026-03-${day}` })
      addMoment('Rain', { date: '2026-03-12' })
      addRow('threads', { name: 'Rain', updated_at: `2026-03-${day}T12:00:00.000Z` })
      addMessage(addRow('chats', { name: `Chat ${day}` }), 'Rain', { updated_at: `2026-03-${day}T12:00:00.000Z` })
    }
    for (const term of ['rain', '']) {
      const all = await search(term, { sort, limit: 100 })
      expect(all.length).toBe(term ? 30 : 31)
      const paged = []
      let cursor: string | null = null
      do {
        const page = await searchJournal({ term, sort, limit: 4, cursor })
        paged.push(...page.results)
        cursor = page.nextCursor
      } while (cursor)
      expect(paged).toEqual(all)
      const dates = all.map(({ date }) => date)
      if (sort !== 'relevance') expect(dates).toEqual(sort === 'oldest' ? dates.toSorted() : dates.toSorted().reverse())
    }
  },
)

test('an excerpt shows the match and cuts no emoji in half', async () => {
  addMoment('Long', { summary: `${'가나 🌊 '.repeat(60)}café ${'다라 🌊 '.repeat(60)}` })
  const [moment] = await search('cafe')
  expect(moment?.excerpt).toMatch(/^… .*café.* …$/)
  expect(moment?.excerpt?.isWellFormed()).toBe(true)
})

test('finds nothing if the term has no searchable word, or if the journal is locked', async () => {
  addMoment('A the b')
  for (const term of [' a ', 'a b', '…!']) expect(await search(term)).toEqual([])
  expect(await searchNames('the')).toEqual(['moment A the b'])
  expect(await search('word '.repeat(20_000))).toEqual([])
  expect(await search('', { limit: 0 })).toHaveLength(1)
  const { nextCursor } = await searchJournal({ term: '', limit: 1 })
  await expect(searchJournal({ term: '', sort: 'oldest', cursor: nextCursor })).rejects.toThrow('Invalid search cursor')
  clearDEK()
  expect(await search('the')).toEqual([])
})
