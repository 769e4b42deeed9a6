import { expect, test } from 'vitest'
import {
  LEGACY_SIGNIFICANCE_SCORES,
  MomentEmotionTagsSchema,
  normalizeMomentSignificance,
  normalizeMomentSignificanceScore,
  RelationTagsSchema,
  significanceScoreToLegacySignificance,
} from './memory-vocabulary.ts'

test('converts each category to a score, and the score back to the same category', () => {
  const scores = Object.values(LEGACY_SIGNIFICANCE_SCORES)
  expect(scores.map(significanceScoreToLegacySignificance)).toEqual(Object.keys(LEGACY_SIGNIFICANCE_SCORES))
  expect([0.6666, 0.6667].map(significanceScoreToLegacySignificance)).toEqual(['medium', 'high'])
})

test.each([
  [1.2, 'medium', 0.66],
  ['0.5', undefined, null],
  [0, 'high', 0],
  [Number.NaN, 'low', 0.33],
])('the stored score %o with the category %s results in the score %o', (score, category, expected) => {
  expect(normalizeMomentSignificanceScore(score, category)).toBe(expected)
})

test.each([
  ['high', 'high'],
  [' 0.5 ', 'medium'],
  [0.2, 'low'],
  [9, 'high'],
  [Number.POSITIVE_INFINITY, 'low'],
  [null, 'low'],
])('converts the old importance %o to the category %s', (importance, category) => {
  expect(normalizeMomentSignificance(importance)).toBe(category)
})

test.each([
  [RelationTagsSchema, ['review', 'review'], 'Duplicate relation tags'],
  [MomentEmotionTagsSchema, ['neutral'], undefined],
  [MomentEmotionTagsSchema, [], undefined],
  [MomentEmotionTagsSchema, ['joy', 'neutral'], 'Neutral cannot accompany an emotion'],
])('validates a list of tags (case %#)', (schema, tags, message) => {
  expect(schema.safeParse(tags).error?.issues[0]?.message).toBe(message)
})
