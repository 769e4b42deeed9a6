import { describe, expect, test } from 'vitest'
import {
  citationContentToPlainText,
  keepFirstCitationLinkPerKey,
  repairBareCitationReferences,
  stripUnresolvedCitationMarkers,
} from './citation-markers.ts'
import { parseStoredReflectionCitations, sanitizeReferences, serializeReflectionCitations } from './citations.ts'

const S1 = [{ key: 'S1' }]
const tooLongAnchor = 'x'.repeat(401)

describe('keeps only markers that refer to a known source', () => {
  test.each([
    ['[the garden](citation:S1)', '[the garden](citation:S1)'],
    ['[ the garden ](citation:S1)', '[the garden](citation:S1)'],
    ['[the garden](citation:S2)', 'the garden'],
    [`[${tooLongAnchor}](citation:S1)`, tooLongAnchor],
    ['[x](citation:S1, S2) [[S1,S2|y]][[S1, S2]]', 'x y'],
    ['[[S1|a]] [[S2|b]] [[S1]][[S2]]', '[[S1|a]] b [[S1]]'],
  ])('%s', (text, expected) => expect(stripUnresolvedCitationMarkers(text, S1)).toBe(expected))
})

test('links each source only once, and prefers the new kind of marker', () => {
  expect(keepFirstCitationLinkPerKey('[a](citation:S1) and [b](citation:S1)')).toBe('[a](citation:S1) and b')
  expect(keepFirstCitationLinkPerKey('[[S1|a]] then [b](citation:S1)')).toBe('a then [b](citation:S1)')
})

test('removes a marker that the AI is still writing', () => {
  expect(citationContentToPlainText('see [notes](citation:S')).toBe('see notes')
  expect(citationContentToPlainText('see [[S1, S2|half')).toBe('see half')
  expect(citationContentToPlainText('see [notes](citation:')).toBe('see [notes](citation:')
})

test.each(['[', '[a ', '.', '#', '\n'])('handles %j quickly when a model repeats it endlessly', (repeated) => {
  const text = repeated.repeat(200_000) // would take minutes if the time grew with the square of the length
  expect(stripUnresolvedCitationMarkers(keepFirstCitationLinkPerKey(text), S1)).toBe(text)
  expect(citationContentToPlainText(text)).toBe(text)
  expect(repairBareCitationReferences(text, S1).length).toBeLessThanOrEqual(text.length)
})

describe('turns a key after a sentence into a link', () => {
  const words = Array.from({ length: 20 }, (_, index) => `w${index}`)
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

test('reads only the valid parts of a stored list', () => {
  const source = { key: 'S1', type: 'moment', id: 'm', label: 'A walk' }
  const list = [
    { ...source, entryDate: ' 2026-03-01', date: '2026-03-01', title: ' ', extra: 1, references: [{ anchor: 'a' }] },
    { ...source, label: 'Another with the same key' },
    { ...source, key: 'S2', type: 'chapter' },
    { ...source, key: 'S3', label: `${'x'.repeat(159)}🌊` },
  ]
  const citations = parseStoredReflectionCitations(JSON.stringify(list))
  expect(citations).toEqual([
    { ...source, date: '2026-03-01', references: [] },
    { ...source, key: 'S3', label: 'x'.repeat(159), references: [] },
  ])
  expect(parseStoredReflectionCitations('no JSON')).toEqual([])
  expect(serializeReflectionCitations([{ ...source, key: 'one' } as never])).toBeNull()
  const valid = { anchor: 'a', kind: 'reference' }
  expect(sanitizeReferences([...Array(8).fill(null), valid])).toEqual([])
  expect(sanitizeReferences([valid, { ...valid, origin: 'hearsay' }])).toEqual([valid])
})
