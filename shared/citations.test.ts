import { describe, expect, test } from 'vitest'
import {
  citationContentToPlainText,
  keepFirstCitationLinkPerKey,
  repairBareCitationReferences,
  stripUnresolvedCitationMarkers,
} from './citation-markers.ts'
import { parseStoredReflectionCitations, sanitizeReferences, serializeReflectionCitations } from './citations.ts'

const S1 = [{ key: 'S1' }]
const long = 'x'.repeat(401)

describe('only markers that lead to a source stay', () => {
  test.each([
    ['[the garden](citation:S1)', '[the garden](citation:S1)'],
    ['[ the garden ](citation:S1)', '[the garden](citation:S1)'],
    ['[the garden](citation:S2)', 'the garden'],
    [`[${long}](citation:S1)`, long],
    ['[x](citation:S1, S2) [[S1,S2|y]][[S1, S2]]', 'x y'],
    ['[[S1|a]] [[S2|b]] [[S1]][[S2]]', '[[S1|a]] b [[S1]]'],
  ])('%s', (text, kept) => expect(stripUnresolvedCitationMarkers(text, S1)).toBe(kept))
})

test('a source is linked once, and the older form gives way', () => {
  expect(keepFirstCitationLinkPerKey('[a](citation:S1) and [b](citation:S1)')).toBe('[a](citation:S1) and b')
  expect(keepFirstCitationLinkPerKey('[[S1|a]] then [b](citation:S1)')).toBe('a then [b](citation:S1)')
})

test('a text reads cleanly while its last marker is being written', () => {
  expect(citationContentToPlainText('see [notes](citation:S')).toBe('see notes')
  expect(citationContentToPlainText('see [[S1, S2|half')).toBe('see half')
  expect(citationContentToPlainText('see [notes](citation:')).toBe('see [notes](citation:')
})

test.each(['[', '[a ', '.', '#', '\n'])('a model that writes %j for ever holds up nobody', (loop) => {
  const text = loop.repeat(200_000) // with the square of its length it would take minutes
  expect(stripUnresolvedCitationMarkers(keepFirstCitationLinkPerKey(text), S1)).toBe(text)
  expect(citationContentToPlainText(text)).toBe(text)
  expect(repairBareCitationReferences(text, S1).length).toBeLessThanOrEqual(text.length)
})

describe('a key behind a sentence becomes a link on its words', () => {
  const words = Array.from({ length: 20 }, (_, word) => `w${word}`)
  const longWords = words.slice(0, 4).map((word) => word.padEnd(70, '-'))
  test.each([
    ['I went running [S1].', '[I went running](citation:S1).'],
    ['Rain. I went running [S2].', 'Rain. I went running.'],
    ['Great news [S1, S2].', 'Great news.'],
    ['Quelle nouvelle [S1, S2] !', 'Quelle nouvelle !'],
    ['Learning .NET : rester ou partir ? [S2]', 'Learning .NET : rester ou partir ?'],
    ['A [S1] and B [S1].', '[A](citation:S1) and B.'],
    ['[S3](citation:S1)', ''],
    ['With [Ana](citation:S1) at home [S1].', 'With [Ana](citation:S1) at home.'],
    [`${words.join(' ')} [S1]`, `${words.slice(0, 8).join(' ')} [${words.slice(8).join(' ')}](citation:S1)`],
    [
      `${longWords.join(' ')} [S1]`,
      `${longWords.slice(0, 2).join(' ')} [${longWords.slice(2).join(' ')}](citation:S1)`,
    ],
  ])('%s', (text, repaired) => expect(repairBareCitationReferences(text, S1)).toBe(repaired))
})

test('a stored list is read as far as it is sound', () => {
  const source = { key: 'S1', type: 'moment', id: 'm', label: 'A walk' }
  const list = [
    { ...source, entryDate: ' 2026-03-01', date: '2026-03-01', title: ' ', extra: 1, references: [{ anchor: 'a' }] },
    { ...source, label: 'Another with the same key' },
    { ...source, key: 'S2', type: 'chapter' },
    { ...source, key: 'S3', label: `${'x'.repeat(159)}🌊` },
  ]
  const read = parseStoredReflectionCitations(JSON.stringify(list))
  expect(read).toEqual([
    { ...source, date: '2026-03-01', references: [] },
    { ...source, key: 'S3', label: 'x'.repeat(159), references: [] },
  ])
  expect(parseStoredReflectionCitations('no JSON')).toEqual([])
  expect(serializeReflectionCitations([{ ...source, key: 'one' } as never])).toBeNull()
  const valid = { anchor: 'a', kind: 'reference' }
  expect(sanitizeReferences([...Array(8).fill(null), valid])).toEqual([])
  expect(sanitizeReferences([valid, { ...valid, origin: 'hearsay' }])).toEqual([valid])
})
