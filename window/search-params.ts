/**
 * Checks the search parameters of each route, because a link from outside the program can contain any value. An invalid
 * parameter must be returned as undefined. If it were left out, the router would pass the unchecked value to the
 * screen.
 */

import type { DayKey, MonthKey } from '#shared/day-key.ts'
import { isMonthKey } from '#shared/month-key.ts'

type RawSearch = Record<string, unknown>

const stringOrUndefined = (value: unknown) => (typeof value === 'string' ? value : undefined)
const nonEmptyStringOrUndefined = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)

export interface PeekSearch {
  peekEntryDate?: DayKey
  peekMomentId?: string
  peekReflectionId?: string
  peekReflectionMessageId?: string
  peekThreadId?: string
}

export const parsePeekSearch = (raw: RawSearch): PeekSearch => ({
  peekEntryDate: stringOrUndefined(raw.peekEntryDate),
  peekMomentId: stringOrUndefined(raw.peekMomentId),
  peekReflectionId: stringOrUndefined(raw.peekReflectionId),
  peekReflectionMessageId: stringOrUndefined(raw.peekReflectionMessageId),
  peekThreadId: stringOrUndefined(raw.peekThreadId),
})

interface JournalSearch {
  date?: DayKey
  /** Set if the chats of the day are open. */
  reflect?: 'open'
}

export const parseJournalSearch = (raw: RawSearch): JournalSearch => ({
  date: nonEmptyStringOrUndefined(raw.date),
  reflect: raw.reflect === 'open' ? 'open' : undefined,
})

export interface ChaptersSearch {
  period?: MonthKey
  filter?: 'period' | 'thread'
  q?: string
}

const MAX_QUERY_LENGTH = 200
const CHAPTER_FILTERS = new Map<unknown, ChaptersSearch['filter']>([
  ['time', 'period'],
  ['period', 'period'],
  ['thread', 'thread'],
])

export const parseChaptersSearch = (raw: RawSearch): ChaptersSearch => ({
  period: isMonthKey(raw.period) ? raw.period : undefined,
  filter: CHAPTER_FILTERS.get(raw.filter),
  q: nonEmptyStringOrUndefined(raw.q)?.slice(0, MAX_QUERY_LENGTH),
})

const SETTINGS_SECTIONS = ['general', 'analysis', 'development', 'data', 'security', 'account'] as const
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number]

interface SettingsSearch {
  section?: SettingsSection
}

export const parseSettingsSearch = (raw: RawSearch): SettingsSearch => ({
  section: SETTINGS_SECTIONS.find((section) => section === raw.section),
})

interface ReflectSearch {
  id?: string
  messageId?: string
}

export const parseReflectSearch = (raw: RawSearch): ReflectSearch => ({
  id: stringOrUndefined(raw.id),
  messageId: stringOrUndefined(raw.messageId),
})
