/**
 * What the routes accept behind "?". The address can come from outside, so each parameter is checked, and one that fails
 * is answered as undefined: a parameter that is merely left out would reach the screen unchecked.
 */

import type { DayKey, MonthKey } from '#shared/day-key.ts'
import { isMonthKey } from '#shared/month-key.ts'

type Raw = Record<string, unknown>

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
const written = (value: unknown) => text(value) || undefined

export interface PeekSearch {
  peekEntryDate?: DayKey
  peekMomentId?: string
  peekReflectionId?: string
  peekReflectionMessageId?: string
  peekThreadId?: string
}

export const peekSearch = (raw: Raw): PeekSearch => ({
  peekEntryDate: text(raw.peekEntryDate),
  peekMomentId: text(raw.peekMomentId),
  peekReflectionId: text(raw.peekReflectionId),
  peekReflectionMessageId: text(raw.peekReflectionMessageId),
  peekThreadId: text(raw.peekThreadId),
})

interface JournalSearch {
  date?: DayKey
  /** Whether the chats of the day are open. */
  reflect?: 'open'
}

export const journalSearch = (raw: Raw): JournalSearch => ({
  date: written(raw.date),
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

export const chaptersSearch = (raw: Raw): ChaptersSearch => ({
  period: isMonthKey(raw.period) ? raw.period : undefined,
  filter: CHAPTER_FILTERS.get(raw.filter),
  q: written(raw.q)?.slice(0, MAX_QUERY_LENGTH),
})

const SETTINGS_SECTIONS = ['general', 'analysis', 'development', 'data', 'security', 'account'] as const
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number]

interface SettingsSearch {
  section?: SettingsSection
}

export const settingsSearch = (raw: Raw): SettingsSearch => ({
  section: SETTINGS_SECTIONS.find((section) => section === raw.section),
})

interface ReflectSearch {
  id?: string
  messageId?: string
}

export const reflectSearch = (raw: Raw): ReflectSearch => ({ id: text(raw.id), messageId: text(raw.messageId) })
