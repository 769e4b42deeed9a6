import type { ThreadType } from '#shared/memory-vocabulary.ts'

/**
 * Background colours for the bars, dots and bands of a thread. Threads of the same type have the same colour, so always
 * show the thread's name, too.
 */
export const threadColors: Record<ThreadType, string> = {
  RELATIONSHIP: 'bg-relationship',
  WORK: 'bg-work',
  HEALTH: 'bg-health',
  INTEREST: 'bg-interest',
}
