import type { ThreadType } from '#shared/memory-vocabulary.ts'

/** Background colours for bars, dots and bands. The name of the thread is always visible beside them. */
export const threadColors: Record<ThreadType, string> = {
  RELATIONSHIP: 'bg-relationship',
  WORK: 'bg-work',
  HEALTH: 'bg-health',
  INTEREST: 'bg-interest',
}
