import type { ThreadType } from '#shared/memory-vocabulary.ts'

/** Background colours for the bars, dots and bands of a thread. The thread's name is always visible beside them. */
export const threadColors: Record<ThreadType, string> = {
  RELATIONSHIP: 'bg-relationship',
  WORK: 'bg-work',
  HEALTH: 'bg-health',
  INTEREST: 'bg-interest',
}
