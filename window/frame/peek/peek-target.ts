/**
 * A "peek" shows an item of the journal in a dialog over the current page. The item's id is stored in the search
 * parameters of the page's URL. So the browser's history can open and close the dialog.
 */

import type { DayKey } from '#shared/day-key.ts'
import type { PeekSearch } from '../../search-params.ts'

export type PeekTarget =
  | { type: 'moment'; momentId: string }
  | { type: 'thread'; threadId: string }
  | { type: 'reflection'; reflectionId: string; messageId?: string }
  | { type: 'entry'; date: DayKey }

/** Returns the item that the URL asks to show in a dialog. If the URL names several, the first match below is used. */
export function parsePeekTarget(search: PeekSearch): PeekTarget | undefined {
  const { peekMomentId, peekThreadId, peekReflectionId, peekReflectionMessageId, peekEntryDate } = search
  if (peekMomentId) return { type: 'moment', momentId: peekMomentId }
  if (peekThreadId) return { type: 'thread', threadId: peekThreadId }
  if (peekReflectionId)
    return { type: 'reflection', reflectionId: peekReflectionId, messageId: peekReflectionMessageId }
  if (peekEntryDate) return { type: 'entry', date: peekEntryDate }
}

/**
 * Returns the search parameters with `target` as the item to show in a dialog. Without `target`, no dialog is shown.
 * The other parameters of the page are kept.
 */
export function applyPeekTarget<Search extends PeekSearch>(search: Search, target?: PeekTarget): Search {
  return {
    ...search,
    peekMomentId: undefined,
    peekThreadId: undefined,
    peekReflectionId: undefined,
    peekReflectionMessageId: undefined,
    peekEntryDate: undefined,
    ...(target && peekSearchParams(target)),
  }
}

function peekSearchParams(target: PeekTarget): PeekSearch {
  switch (target.type) {
    case 'moment':
      return { peekMomentId: target.momentId }
    case 'thread':
      return { peekThreadId: target.threadId }
    case 'reflection':
      return { peekReflectionId: target.reflectionId, peekReflectionMessageId: target.messageId }
    case 'entry':
      return { peekEntryDate: target.date }
  }
}

export function peekTargetToRoute(target: PeekTarget) {
  switch (target.type) {
    case 'moment':
      return { to: '/moment/$momentId', params: { momentId: target.momentId }, search: {} } as const
    case 'thread':
      return { to: '/thread/$threadId', params: { threadId: target.threadId }, search: {} } as const
    case 'reflection':
      return { to: '/reflect', search: { id: target.reflectionId, messageId: target.messageId } } as const
    case 'entry':
      return { to: '/journal', search: { date: target.date } } as const
  }
}
