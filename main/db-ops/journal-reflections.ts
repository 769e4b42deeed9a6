/** Finds the reflections (conversations with the AI) that took place on the days of the journal. */

import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import type { JournalReflectionItem } from '#shared/chats.ts'
import { truncate } from '#shared/cut-text.ts'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import { beginningToPlainText } from '#shared/moment-markdown.ts'
import { getDatabase } from '../db/connection.ts'
import { PREVIEW_LENGTH, WHITE_SPACE } from './chats.ts'

/**
 * SQL condition for the messages that make a reflection appear on a day. Blank messages and deleted reflections don't
 * count.
 */
const IS_ACTIVITY = `
  chat_messages.deleted_at is null and trim(content, ${WHITE_SPACE}) <> ''
  and (role = 'user' or (role = 'assistant' and message_kind = 'message'))
  and exists (
    select 1 from chats where id = chat_id and deleted_at is null and kind in ('reflection', 'entry_reflection')
  )`

/**
 * This SQL condition is always true. With it, SQLite can use the index on `sync_status` and `updated_at`, and reads
 * only the messages of the requested days.
 */
const HAS_ANY_SYNC_STATUS = "sync_status in ('synced', 'dirty', 'syncing')"

interface Activity extends Pick<ChatMessageRow, 'id' | 'chat_id' | 'role' | 'message_kind' | 'updated_at'> {}

/**
 * Lists a reflection once for each day on which it continued. The excerpt is the user's first question of that day. If
 * there is none, it is the part of an entry that the reflection is about, or the AI's first reply.
 */
export function listJournalReflections(fromDate: DayKey, toDate: DayKey): JournalReflectionItem[] {
  const activities = getDatabase()
    .prepare<[string, string], Activity>(`
      select id, chat_id, role, message_kind, updated_at from chat_messages
      where ${HAS_ANY_SYNC_STATUS} and updated_at >= ? and updated_at < ? and ${IS_ACTIVITY} order by updated_at, id`)
    .all(startOfDay(fromDate), startOfDay(toDate, 1))
  const firstByDayAndReflection = new Map<string, Activity & { date: DayKey }>()
  for (const activity of activities) {
    const date = toDayKey(new Date(activity.updated_at))
    const key = `${date} ${activity.chat_id}`
    const current = firstByDayAndReflection.get(key)
    if (!current || excerptPriority(activity) < excerptPriority(current))
      firstByDayAndReflection.set(key, { ...activity, date })
  }
  return [...firstByDayAndReflection.values()]
    .sort(
      (a, b) =>
        compareText(a.date, b.date) || compareText(a.updated_at, b.updated_at) || compareText(a.chat_id, b.chat_id),
    )
    .map(toItem)
}

/**
 * Returns when a day begins in the local time zone, as ISO 8601 text in UTC, like the times in the database.
 * `daysToAdd` changes the date and not the time, because a day can have 23 or 25 hours.
 */
function startOfDay(day: DayKey, daysToAdd = 0): string {
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number)
  return new Date(year, month - 1, date + daysToAdd).toISOString()
}

const excerptPriority = ({ role, message_kind }: Activity) =>
  role === 'assistant' ? 2 : message_kind === 'trigger' ? 1 : 0

const compareText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

function toItem({ id, chat_id, role, message_kind, updated_at, date }: Activity & { date: DayKey }) {
  const { name, content } = getDatabase()
    .prepare<[string], Pick<ChatRow, 'name'> & Pick<ChatMessageRow, 'content'>>(`
      select name, content from chat_messages join chats on chats.id = chat_id where chat_messages.id = ?`)
    .get(id) as Pick<ChatRow, 'name'> & Pick<ChatMessageRow, 'content'>
  const isExcerpt = message_kind === 'trigger'
  const text = isExcerpt ? parseEntryReflectionTriggerContent(content)?.focusedMarkdown : content
  return {
    reflectionId: chat_id,
    title: name,
    date,
    messageId: id,
    activityAt: updated_at,
    excerpt: truncate(beginningToPlainText(text), PREVIEW_LENGTH),
    excerptSource: isExcerpt ? 'entry' : role === 'assistant' ? 'assistant' : 'message',
  } satisfies JournalReflectionItem
}

export function getOldestJournalReflectionDate(): DayKey | null {
  const firstTimes = ['synced', 'dirty', 'syncing'].flatMap((status) => {
    const firstTime = getDatabase()
      .prepare<[string], string>(`
        select updated_at from chat_messages where sync_status = ? and ${IS_ACTIVITY} order by updated_at limit 1`)
      .pluck()
      .get(status)
    return firstTime ?? []
  })
  const [oldest] = firstTimes.sort(compareText)
  return oldest ? toDayKey(new Date(oldest)) : null
}
