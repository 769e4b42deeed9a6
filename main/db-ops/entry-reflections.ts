/**
 * The reflections that the user began from an entry. Reflections are conversations with the AI, which `chats.ts`
 * stores.
 */

import type { ChatRow } from '#db/records/reflections.ts'
import { fromStoredRow, type Stored } from '#db/records/stored.ts'
import type { EntryReflectionAnchorContext, EntryReflectionListItem } from '#shared/chats.ts'
import { normalizeEntryReflectionAnchorContext } from '#shared/entry-reflections.ts'
import { getDatabase } from '../db/connection.ts'
import { insertChatWithPrompt, type NewChat, softDeleteChats } from './chats.ts'
import { nextWriteTime, notifyLocalWrite } from './records.ts'

const LIST_ITEM_COLUMNS =
  'id, entry_id, name, model, persona_id, journal_memory_enabled, created_at, updated_at, anchor_context'

type ItemRow = Omit<EntryReflectionListItem, 'anchor_context'> & Pick<ChatRow, 'anchor_context'>

export function listEntryReflections(entryId: string): EntryReflectionListItem[] {
  return getDatabase()
    .prepare<[string], Stored<ItemRow>>(`
      select ${LIST_ITEM_COLUMNS} from chats where entry_id = ? and deleted_at is null order by created_at desc, id desc`)
    .all(entryId)
    .map(toListItem)
}

function toListItem(stored: Stored<ItemRow>): EntryReflectionListItem {
  const { anchor_context, ...item } = fromStoredRow<ItemRow>(stored)
  return { ...item, anchor_context: readAnchorContext(anchor_context) }
}

function readAnchorContext(stored: string | null): EntryReflectionAnchorContext | null {
  if (!stored) return null
  try {
    return normalizeEntryReflectionAnchorContext(JSON.parse(stored))
  } catch {
    return null
  }
}

export function listLiveEntryReflectionIds(entryId: string): string[] {
  return getDatabase()
    .prepare<[string], string>('select id from chats where entry_id = ? and deleted_at is null')
    .pluck()
    .all(entryId)
}

export function createEntryReflection(newReflection: Omit<NewChat, 'name'> & { entryId: string }): {
  reflection: EntryReflectionListItem
  promptMessageId: string
} {
  const findLiveEntry = getDatabase().prepare('select 1 from entries where id = ? and deleted_at is null')
  const prompt = getDatabase().transaction(() => {
    if (!findLiveEntry.get(newReflection.entryId)) throw new Error('Journal entry not found')
    return insertChatWithPrompt(newReflection, nextWriteTime())
  })()
  notifyLocalWrite('entry reflection created')

  const stored = getDatabase()
    .prepare<[string], Stored<ItemRow>>(`select ${LIST_ITEM_COLUMNS} from chats where id = ?`)
    .get(prompt.chat_id)
  return { reflection: toListItem(stored as Stored<ItemRow>), promptMessageId: prompt.id }
}

/** Deletes a reflection that belongs to an entry. Returns false if there is none with this id. */
export function softDeleteEntryReflection(chatId: string): boolean {
  const now = nextWriteTime()
  const findLiveEntryReflection = getDatabase().prepare(
    'select 1 from chats where id = ? and entry_id is not null and deleted_at is null',
  )
  const isDeleted = getDatabase().transaction(() => {
    const exists = findLiveEntryReflection.get(chatId) !== undefined
    return exists && softDeleteChats([chatId], now) > 0
  })()
  if (isDeleted) notifyLocalWrite('entry reflection deletion')
  return isDeleted
}

/**
 * Deletes all reflections of an entry. Call this inside the transaction that deletes the entry. The caller must also
 * stop replies that are still being written.
 */
export function softDeleteEntryReflectionsByEntryId(entryId: string, now: string): number {
  return softDeleteChats(listLiveEntryReflectionIds(entryId), now)
}
