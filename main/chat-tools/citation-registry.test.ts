import { describe, expect, test } from 'vitest'
import { inspectReflectionCitationAttempts } from './citation-attempts.ts'
import { CitationRegistry } from './citation-registry.ts'

const walk = { id: 'm1', entry_id: 'e1', name: 'A walk', date: '2026-03-01' }

test('a source that is registered again keeps its key and its first details', () => {
  const sources = new CitationRegistry()
  expect(sources.registerThread({ id: 't1', name: ' ', type: 'WORK' })).toMatchObject({ key: 'S1', label: 'WORK' })
  expect(sources.registerMoment(walk).key).toBe('S2')
  expect(sources.registerMoment({ ...walk, updated_at: 'later' }).sourceUpdatedAt).toBeUndefined()
  expect(sources.registerEntry({ id: 'm1', entry_date: '2026-03-01' })).toMatchObject({
    key: 'S3',
    title: 'Entry 2026-03-01',
  })
  expect(sources.finalize('No marker at all')).toEqual([])
})

describe('a citation is an exact quote if the source contains its text', () => {
  const sources = new CitationRegistry()
  const moment = sources.registerMoment(walk)
  sources.addEvidence(moment, 'moment_summary', 'We saw the old boat – twice')
  sources.addEvidence(
    moment,
    'moment_description',
    '**Went** to\n> the _lake_ and saw the old boat\n\n24\\. Mai: 3\\*10 for \\<Ana>',
  )
  test.each([
    ['Went to the lake', { excerpt: 'Went to the lake', origin: 'moment_description' }],
    ['“the old  boat”', { excerpt: 'the old boat', origin: 'moment_description' }],
    ['the old boat - twice', { excerpt: 'the old boat - twice', origin: 'moment_summary' }],
    ['24. Mai: 3*10 for <Ana>', { excerpt: '24. Mai: 3*10 for <Ana>', origin: 'moment_description' }],
    ['The lake', {}],
    ['“”', {}],
  ])('%s', (anchor, quote) => {
    const kind = 'excerpt' in quote ? 'exact_quote' : 'reference'
    expect(sources.finalize(`So [${anchor}](citation:S1).`)[0]?.references).toEqual([{ anchor, kind, ...quote }])
  })
})

describe('links the first mention of a thread if it is a separate word', () => {
  const sources = new CitationRegistry()
  sources.registerThread({ id: 't1', name: 'Work', type: 'WORK' })
  sources.registerThread({ id: 't2', name: 'Ana [old]', type: null })
  test.each([
    ['Homework and Work', 'Homework and [Work](citation:S1)'],
    ['`Work` or Work', '`Work` or [Work](citation:S1)'],
    ['[Work on it](citation:S9), Ana [old]', '[Work on it](citation:S9), Ana [old]'],
    ['Work [[S1]]', 'Work [[S1]]'],
    ['Work_2 Работа', 'Work_2 Работа'],
  ])('%s', (text, linked) => expect(sources.ensureFirstThreadNameLinks(text)).toBe(linked))
})

test('counts the mistakes in citations', () => {
  const text = '[a](citation:S1) [b](citation:S1) [](citation:S1) [[S9]] [x](citation:S1, S2) [[note]] [z](citation:S1'
  expect(inspectReflectionCitationAttempts(text, [{ key: 'S1' }])).toEqual({
    attemptedCount: 6,
    acceptedCount: 1,
    issueCounts: { duplicate_key: 1, missing_anchor: 1, unknown_key: 1, multiple_keys: 1, malformed: 1 },
    unknownKeys: ['S9'],
  })
})
