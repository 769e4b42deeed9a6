/**
 * The values by which the analysis classifies moments, threads and relations. They are stored, so they can't be
 * changed.
 */

import { z } from 'zod'

export const ThreadTypeEnum = z.enum(['HEALTH', 'RELATIONSHIP', 'WORK', 'INTEREST'])
export type ThreadType = z.infer<typeof ThreadTypeEnum>

/**
 * How significant a moment is, in the categories of earlier versions of the program. The current version uses a score
 * from 0 to 1.
 */
export const MOMENT_SIGNIFICANCE_VALUES = ['low', 'medium', 'high'] as const
export const MomentSignificanceEnum = z.enum(MOMENT_SIGNIFICANCE_VALUES)
export type MomentSignificance = z.infer<typeof MomentSignificanceEnum>

export const LEGACY_SIGNIFICANCE_SCORES: Record<MomentSignificance, number> = { low: 0.33, medium: 0.66, high: 1 }

/**
 * Returns the score if it is valid. Otherwise returns the score for `significance`, the category that earlier versions
 * of the program stored.
 */
export function normalizeMomentSignificanceScore(score: unknown, significance: unknown): number | null {
  if (typeof score === 'number' && score >= 0 && score <= 1) return score
  const category = MomentSignificanceEnum.safeParse(significance)
  return category.success ? LEGACY_SIGNIFICANCE_SCORES[category.data] : null
}

/** Converts a score to the older category, for versions of the program that don't know scores. */
export function significanceScoreToLegacySignificance(score: number): MomentSignificance {
  if (score < 1 / 3) return 'low'
  return score < 2 / 3 ? 'medium' : 'high'
}

/** Converts the oldest form of significance to a category. It was a number and was called "importance". */
export function normalizeMomentSignificance(value: unknown): MomentSignificance {
  const category = MomentSignificanceEnum.safeParse(value)
  if (category.success) return category.data
  const importance = typeof value === 'string' && value.trim() ? Number(value) : value
  if (typeof importance !== 'number' || !Number.isFinite(importance)) return 'low'
  if (importance < 0.4) return 'low'
  return importance < 0.75 ? 'medium' : 'high'
}

/** What a moment can mean for a thread. */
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

/** The AI is asked about the emotions in this order, and its answers are matched by their position. */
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
