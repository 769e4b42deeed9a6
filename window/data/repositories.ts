/**
 * Functions that read and write the journal's tables. Each call goes to the main process: nothing is cached or retried
 * here. Components use the hooks in the other files of this folder: `use<Thing>` for queries, and `use<Verb><Thing>` for
 * mutations.
 */

import type { ChatMessageRecord, MessagePageOptions } from '#shared/chats.ts'
import { parseStoredReflectionCitations, type ReflectionCitation } from '#shared/citations.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { EntryDraft } from '#shared/entries.ts'
import type { ReflectModel } from '#shared/models.ts'
import type { PinTarget } from '#shared/pinned.ts'
import type { ReflectionWorkLog } from '#shared/reflection-turn.ts'
import { parseStoredReflectionWorkLog } from '#shared/reflection-work-log.ts'
import type { ThreadChange } from '#shared/threads.ts'
import { getDatabaseApi } from './database-api.ts'

export const entriesRepository = {
  getByDate: async (day: DayKey) => getDatabaseApi().entries.getByDate(day),
  getMetadataInRange: async (from: DayKey, to: DayKey) => getDatabaseApi().entries.getMetadataInRange(from, to),
  getImagePreviewsInRange: async (from: DayKey, to: DayKey) =>
    getDatabaseApi().entries.getImagePreviewsInRange(from, to),
  upsert: async (draft: EntryDraft) => getDatabaseApi().entries.upsert(draft),
  delete: async (id: string) => void (await getDatabaseApi().entries.delete(id)),
  markFinished: async (id: string, isFinished: boolean, updatedAt?: string) =>
    getDatabaseApi().entries.markFinished(id, isFinished, updatedAt),
  getStaleDrafts: async (beforeEntryDate: DayKey, updatedAtBefore: string) =>
    getDatabaseApi().entries.getStaleDrafts(beforeEntryDate, updatedAtBefore),
  markManyFinished: async (ids: string[]) => getDatabaseApi().entries.markManyFinished(ids),
}

export const entryAnalysisRepository = {
  getByEntryIds: async (entryIds: string[]) => getDatabaseApi().entryAnalysis.getByEntryIds(entryIds),
}

export const momentsRepository = {
  getById: async (id: string) => getDatabaseApi().moments.getById(id),
  getByEntryId: async (entryId: string) => getDatabaseApi().moments.getByEntryId(entryId),
  /** The moments contain their summaries only if no range is given. */
  getDatesByThreadIdInRange: async (threadId: string, from?: DayKey, to?: DayKey) =>
    getDatabaseApi().moments.getDatesByThreadIdInRange(threadId, from, to),
  getDatesInRange: async (from: DayKey, to: DayKey) => getDatabaseApi().moments.getDatesInRange(from, to),
  getMonthCounts: async () => getDatabaseApi().moments.getMonthCounts(),
  getByIdsForGraph: async (ids: string[]) => getDatabaseApi().moments.getByIdsForGraph(ids),
  getRandomResurface: async () => getDatabaseApi().moments.getRandomResurface(),
  getRandomByThreadId: async (threadId: string) => getDatabaseApi().moments.getRandomByThreadId(threadId),
  delete: async (id: string) => void (await getDatabaseApi().moments.delete(id)),
}

export const threadsRepository = {
  getById: async (id: string) => getDatabaseApi().threads.getById(id),
  getDetailById: async (id: string) => getDatabaseApi().threads.getDetailById(id),
  getBrowseRows: async () => getDatabaseApi().threads.getBrowseRows(),
  getByIdsForGraph: async (ids: string[]) => getDatabaseApi().threads.getByIdsForGraph(ids),
  update: async (id: string, change: ThreadChange) => getDatabaseApi().threads.update(id, change),
  delete: async (id: string) => void (await getDatabaseApi().threads.delete(id)),
}

export const relationsRepository = {
  getAll: async (from?: DayKey, to?: DayKey) => getDatabaseApi().relations.getAll(from, to),
  getByEntryIdResolved: async (entryId: string) => getDatabaseApi().relations.getByEntryIdResolved(entryId),
}

export const pinnedRepository = {
  list: async () => getDatabaseApi().pinned.list(),
  status: async (target: PinTarget) => getDatabaseApi().pinned.status(target),
  pin: async (target: PinTarget) => getDatabaseApi().pinned.pin(target),
  unpin: async (pinnedId: string) => getDatabaseApi().pinned.unpin(pinnedId),
  reorder: async (orderedIds: string[]) => getDatabaseApi().pinned.reorder({ orderedIds }),
}

interface NewChat {
  model: ReflectModel
  personaId?: string | undefined
  journalMemoryEnabled?: boolean | undefined
  prompt: string
}

export const chatsRepository = {
  listJournal: async (from: DayKey, to: DayKey) => getDatabaseApi().chats.listJournal(from, to),
  list: async () => getDatabaseApi().chats.list(),
  getById: async (id: string) => getDatabaseApi().chats.getById(id),
  create: async (newChat: NewChat) => {
    const { chat, prompt } = await getDatabaseApi().chats.create(newChat)
    return { chat, prompt: toReflectionMessage(prompt) }
  },
  rename: async (id: string, change: { name: string }) => getDatabaseApi().chats.rename(id, change),
  updateModel: async (id: string, change: { model: ReflectModel }) => getDatabaseApi().chats.updateModel(id, change),
  updatePersona: async (id: string, personaId: string) => getDatabaseApi().chats.updatePersona(id, { personaId }),
  updateJournalMemory: async (id: string, enabled: boolean) =>
    getDatabaseApi().chats.updateJournalMemory(id, { enabled }),
  delete: async (id: string) => void (await getDatabaseApi().chats.delete(id)),
  getNewChatDraft: async () => getDatabaseApi().chats.getNewChatDraft(),
  saveNewChatDraft: async (text: string) => getDatabaseApi().chats.saveNewChatDraft(text),
}

/** A chat message whose citations and work log are already parsed. */
export interface ReflectionMessageRecord extends Omit<ChatMessageRecord, 'chat_id' | 'citations' | 'work_log'> {
  reflection_id: string
  citations: ReflectionCitation[]
  workLog: ReflectionWorkLog | null
}

export function toReflectionMessage({ chat_id, citations, work_log, ...message }: ChatMessageRecord) {
  return {
    ...message,
    reflection_id: chat_id,
    citations: parseStoredReflectionCitations(citations),
    workLog: parseStoredReflectionWorkLog(work_log),
  } satisfies ReflectionMessageRecord
}

interface NewMessage {
  reflectionId: string
  role: ChatMessageRecord['role']
  content: string
  model: ReflectModel
}

export const chatMessagesRepository = {
  listByReflectionId: async (chatId: string, page?: MessagePageOptions) =>
    (await getDatabaseApi().chatMessages.listByChatId(chatId, page)).map(toReflectionMessage),
  append: async ({ reflectionId, ...message }: NewMessage) =>
    toReflectionMessage(
      await getDatabaseApi().chatMessages.append({ chat_id: reflectionId, message_kind: 'message', ...message }),
    ),
  getUnsent: async (chatId: string) => getDatabaseApi().chatMessages.getUnsent(chatId),
  saveUnsent: async (chatId: string, text: string) => getDatabaseApi().chatMessages.saveUnsent(chatId, text),
}

interface NewEntryReflection {
  entry_id: string
  model: ReflectModel
  persona_id: string
  journal_memory_enabled: boolean
  prompt: string
}

export const entryReflectionsRepository = {
  listByEntryId: async (entryId: string) => getDatabaseApi().entryReflections.listByEntryId(entryId),
  create: async (reflection: NewEntryReflection) => getDatabaseApi().entryReflections.create(reflection),
  listUnsent: async (day: DayKey) => getDatabaseApi().entryReflections.listUnsent(day),
  saveUnsent: async (day: DayKey, draftId: string, text: string) =>
    getDatabaseApi().entryReflections.saveUnsent({ entry_date: day, draft_id: draftId, text }),
}

interface PersonaText {
  name: string
  instructions: string
}

export const reflectionPersonasRepository = {
  list: async () => getDatabaseApi().reflectionPersonas.list(),
  create: async (persona: PersonaText) => getDatabaseApi().reflectionPersonas.create(persona),
  update: async (persona: PersonaText & { id: string }) => getDatabaseApi().reflectionPersonas.update(persona),
  delete: async (id: string) => getDatabaseApi().reflectionPersonas.delete(id),
}
