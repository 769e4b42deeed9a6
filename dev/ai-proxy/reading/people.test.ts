import { expect, test } from 'vitest'
import { analyzeText } from './analyzed-text.ts'
import { findPeople } from './people.ts'
import { createMentionTest } from './thread-mentions.ts'

test.each([
  ['Meine Kollegin Frau Berger kam zu Besuch.', { name: 'Frau Berger' }],
  ['Meine Frau Anna kam zu Besuch.', { name: 'Anna', relation: 'frau' }],
])('knows the relation of a person to the writer: %s', (text, person) => {
  expect(findPeople(text)).toEqual([person])
})

test('finds a name after a longer word that begins with it', () => {
  const mentionsWill = createMentionTest({ name: 'Will', type: 'RELATIONSHIP' })
  expect(mentionsWill(analyzeText('Willow trees by the lake. Will came for lunch.'))).toBe(true)
  expect(mentionsWill(analyzeText('Willow trees by the lake.'))).toBe(false)
})
