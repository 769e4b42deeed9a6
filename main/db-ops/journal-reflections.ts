/** Finds the reflections (conversations with the AI) that took place on the days of the journal. */

import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import type { JournalReflectionItem } from '#shared/chats.ts'
import { truncate } from '#shared/cut-text.ts'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import { markdownToPreviewText } from '#shared/moment-markdown.ts'
import { getDatabase } from '../db/connection.ts'
import { PREVIEW_LENGTH, SQL_WHITE_SPACE } from './chats.ts'

/** SQL condition for messages that count as activity in a reflection. */
const IS_ACTIVITY = `
  chat_messages.deleted_at is null and trim(content, ${SQL_WHITE_SPACE}) <> ''
  and (role = 'user' or (role = 'assistant' and message_kind = 'message'))
  and exists (
    select 1 from chats where id = chat_id and deleted_at is null and kind in ('reflection', 'entry_reflection')
  )`

/**
 * This SQL condition is always true. With it, SQLite can use the index on `sync_status` and `updated_at`, and reads
 * only the messages of the requested days.
 */
const HAS_ANY_SYNC_STATUS = "sync_status in ('synced', 'dirty', 'syncing')"

/** A message of a reflection, with the day on which it was written. */
interface Activity extends Pick<ChatMessageRow, 'id' | 'chat_id' | 'role' | 'message_kind' | 'updated_at'> {
  date: DayKey
}

/**
 * Returns the reflections of these days. A reflection that continued on several days is returned once for each day,
 * with an excerpt from that day. The excerpt is the user's first question. If there is none, it is the part of an entry
 * that the reflection is about, or else the AI's first reply.
 */
export function listJournalReflections(fromDate: DayKey, toDate: DayKey): JournalReflectionItem[] {
  const activityGroups = groupByDayAndReflection(readActivities(fromDate, toDate))
  return activityGroups.map(chooseExcerptMessage).sort(compareActivities).map(toItem)
}

/** The messages of one reflection on one day. There is at least one. */
type ActivityGroup = [Activity, ...Activity[]]

function groupByDayAndReflection(activities: Activity[]): ActivityGroup[] {
  const groups = new Map<string, ActivityGroup>()
  for (const activity of activities) {
    const dayAndReflection = `${activity.date} ${activity.chat_id}`
    const group = groups.get(dayAndReflection)
    if (group) group.push(activity)
    else groups.set(dayAndReflection, [activity])
  }
  return [...groups.values()]
}

function chooseExcerptMessage(messages: ActivityGroup): Activity {
  const question = messages.find(({ role, message_kind }) => role === 'user' && message_kind !== 'trigger')
  const entryExcerpt = messages.find(({ message_kind }) => message_kind === 'trigger')
  const [firstReply] = messages
  return question ?? entryExcerpt ?? firstReply
}

function readActivities(fromDate: DayKey, toDate: DayKey): Activity[] {
  const startTime = startOfDay(fromDate)
  const endTime = startOfDay(toDate, 1)
  return getDatabase()
    .prepare<[string, string], Omit<Activity, 'date'>>(`
      select id, chat_id, role, message_kind, updated_at from chat_messages
      where ${HAS_ANY_SYNC_STATUS} and updated_at >= ? and updated_at < ? and ${IS_ACTIVITY} order by updated_at, id`)
    .all(startTime, endTime)
    .map((message) => Object.assign(message, { date: toDayKey(new Date(message.updated_at)) }))
}

/**
 * Returns the start of a day in the local time zone, as ISO 8601 text in UTC. `daysToAdd` changes the date instead of
 * adding 24 hours per day, because a day can have 23 or 25 hours.
 */
function startOfDay(day: DayKey, daysToAdd = 0): string {
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number)
  return new Date(year, month - 1, date + daysToAdd).toISOString()
}

function compareActivities(a: Activity, b: Activity): number {
  return compareText(a.date, b.date) || compareText(a.updated_at, b.updated_at) || compareText(a.chat_id, b.chat_id)
}

function compareText(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}

function toItem({ id, chat_id, role, message_kind, updated_at, date }: Activity): JournalReflectionItem {
  const { name, content } = getDatabase()
    .prepare<[string], Pick<ChatRow, 'name'> & Pick<ChatMessageRow, 'content'>>(`
      select name, content from chat_messages join chats on chats.id = chat_id where chat_messages.id = ?`)
    .get(id) as Pick<ChatRow, 'name'> & Pick<ChatMessageRow, 'content'>
  const isEntryExcerpt = message_kind === 'trigger'
  const text = isEntryExcerpt ? parseEntryReflectionTriggerContent(content)?.focusedMarkdown : content
  const messageSource = role === 'assistant' ? 'assistant' : 'message'
  return {
    reflectionId: chat_id,
    title: name,
    date,
    messageId: id,
    activityAt: updated_at,
    excerpt: truncate(markdownToPreviewText(text), PREVIEW_LENGTH),
    excerptSource: isEntryExcerpt ? 'entry' : messageSource,
  }
}

export function getOldestJournalReflectionDate(): DayKey | null {
  const selectOldestTime = getDatabase()
    .prepare<[string], string>(`
      select updated_at from chat_messages where sync_status = ? and ${IS_ACTIVITY} order by updated_at limit 1`)
    .pluck()
  const oldestTimes = ['synced', 'dirty', 'syncing'].flatMap((status) => selectOldestTime.get(status) ?? [])
  const [oldestTime] = oldestTimes.sort(compareText)
  return oldestTime ? toDayKey(new Date(oldestTime)) : null
}
