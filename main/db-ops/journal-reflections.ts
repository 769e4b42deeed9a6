/** On which days of the journal its owner reflected, and on what. */

import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import type { JournalReflectionItem } from '#shared/chats.ts'
import { truncate } from '#shared/cut-text.ts'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import { beginningToPlainText } from '#shared/moment-markdown.ts'
import { getDatabase } from '../db/connection.ts'
import { PREVIEW_LENGTH, WHITE_SPACE } from './chats.ts'

/** What makes a day one of a reflection. */
const IS_ACTIVITY = `
  chat_messages.deleted_at is null and trim(content, ${WHITE_SPACE}) <> ''
  and (role = 'user' or (role = 'assistant' and message_kind = 'message'))
  and exists (
    select 1 from chats where id = chat_id and deleted_at is null and kind in ('reflection', 'entry_reflection')
  )`

/** Both with an index: only what was said then is read, not all that was ever said. */
const STATUSES = "sync_status in ('synced', 'dirty', 'syncing')"

interface Activity extends Pick<ChatMessageRow, 'id' | 'chat_id' | 'role' | 'message_kind' | 'updated_at'> {}

/** Each reflection once for each day on which it went on, by the question that opened that day's part. */
export function listJournalReflections(fromDate: DayKey, toDate: DayKey): JournalReflectionItem[] {
  const activities = getDatabase()
    .prepare<[string, string], Activity>(`
      select id, chat_id, role, message_kind, updated_at from chat_messages
      where ${STATUSES} and updated_at >= ? and updated_at < ? and ${IS_ACTIVITY} order by updated_at, id`)
    .all(startOfDay(fromDate), startOfDay(toDate, 1))
  const first = new Map<string, Activity & { date: DayKey }>()
  for (const activity of activities) {
    const date = toDayKey(new Date(activity.updated_at))
    const key = `${date} ${activity.chat_id}`
    const known = first.get(key)
    if (!known || rank(activity) < rank(known)) first.set(key, { ...activity, date })
  }
  return [...first.values()]
    .sort((a, b) => compare(a.date, b.date) || compare(a.updated_at, b.updated_at) || compare(a.chat_id, b.chat_id))
    .map(toItem)
}

/** As the backend's times are written, and ours. Days count as long as they are, with 23 or 25 hours too. */
function startOfDay(day: DayKey, later = 0): string {
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number)
  return new Date(year, month - 1, date + later).toISOString()
}

const rank = ({ role, message_kind }: Activity) => (role === 'assistant' ? 2 : message_kind === 'trigger' ? 1 : 0)

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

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
  const earliest = ['synced', 'dirty', 'syncing'].flatMap((status) => {
    const time = getDatabase()
      .prepare<[string], string>(`
        select updated_at from chat_messages where sync_status = ? and ${IS_ACTIVITY} order by updated_at limit 1`)
      .pluck()
      .get(status)
    return time ?? []
  })
  const [oldest] = earliest.sort(compare)
  return oldest ? toDayKey(new Date(oldest)) : null
}
