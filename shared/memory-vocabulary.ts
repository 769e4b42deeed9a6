/** The words that analysis sorts moments, threads and the ties between them by. Stored records hold them, so none may change. */

import { z } from 'zod'

export const ThreadTypeEnum = z.enum(['HEALTH', 'RELATIONSHIP', 'WORK', 'INTEREST'])
export type ThreadType = z.infer<typeof ThreadTypeEnum>

/** Older moments carry only such a category, newer ones a score from 0 to 1. */
export const MOMENT_SIGNIFICANCE_VALUES = ['low', 'medium', 'high'] as const
export const MomentSignificanceEnum = z.enum(MOMENT_SIGNIFICANCE_VALUES)
export type MomentSignificance = z.infer<typeof MomentSignificanceEnum>

export const LEGACY_SIGNIFICANCE_SCORES: Record<MomentSignificance, number> = { low: 0.33, medium: 0.66, high: 1 }

/** The score when it is one, else that of the older category. */
export function normalizeMomentSignificanceScore(score: unknown, significance: unknown): number | null {
  if (typeof score === 'number' && score >= 0 && score <= 1) return score
  const category = MomentSignificanceEnum.safeParse(significance)
  return category.success ? LEGACY_SIGNIFICANCE_SCORES[category.data] : null
}

/** For readers that know only categories. Each category's own score leads back to it. */
export function significanceScoreToLegacySignificance(score: number): MomentSignificance {
  if (score < 1 / 3) return 'low'
  return score < 2 / 3 ? 'medium' : 'high'
}

/** From the time before scores and categories, when significance was called importance and was a number. */
export function normalizeMomentSignificance(value: unknown): MomentSignificance {
  const category = MomentSignificanceEnum.safeParse(value)
  if (category.success) return category.data
  const importance = typeof value === 'string' && value.trim() ? Number(value) : value
  if (typeof importance !== 'number' || !Number.isFinite(importance) || importance < 0.4) return 'low'
  return importance < 0.75 ? 'medium' : 'high'
}

/** What a moment is to a thread. */
export const RELATION_TAGS = [
  'beginning',
  'milestone',
  'setback',
  'ending',
  'decision',
  'realization',
  'review',
] as const

export const RelationTagsSchema = z
  .array(z.enum(RELATION_TAGS))
  .max(RELATION_TAGS.length)
  .refine(hasNoDuplicates, 'Duplicate relation tags')

/** Answers about a moment's emotions are read by their position in this list. */
export const GO_EMOTIONS = [
  ...(['admiration', 'amusement', 'anger', 'annoyance', 'approval', 'caring', 'confusion', 'curiosity'] as const),
  ...(['desire', 'disappointment', 'disapproval', 'disgust', 'embarrassment', 'excitement', 'fear'] as const),
  ...(['gratitude', 'grief', 'joy', 'love', 'nervousness', 'optimism', 'pride', 'realization', 'relief'] as const),
  ...(['remorse', 'sadness', 'surprise', 'neutral'] as const),
] as const

export const MomentEmotionTagsSchema = z
  .array(z.enum(GO_EMOTIONS))
  .max(GO_EMOTIONS.length)
  .refine(hasNoDuplicates, 'Duplicate moment emotion tags')
  .refine((tags) => tags.length === 1 || !tags.includes('neutral'), 'Neutral cannot accompany an emotion')

function hasNoDuplicates(tags: string[]): boolean {
  return new Set(tags).size === tags.length
}
