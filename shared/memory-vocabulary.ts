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
