import type { ThreadType } from '#shared/memory-vocabulary.ts'

/** Of bars, dots and bands, which always stand beside the thread's name. */
export const threadColors: Record<ThreadType, string> = {
  RELATIONSHIP: 'bg-relationship',
  WORK: 'bg-work',
  HEALTH: 'bg-health',
  INTEREST: 'bg-interest',
}
