/** The journal's tables as the window reads and writes them. Nothing is kept or tried again here. */
import type { DayKey } from '#shared/day-key.ts'
import type { EntryDraft } from '#shared/entries.ts'
import type { PinTarget } from '#shared/pinned.ts'
import type { ThreadChange } from '#shared/threads.ts'
import { getDatabaseApi } from './database-api.ts'

export const entriesRepository = {
  getByDate: async (day: DayKey) => getDatabaseApi().entries.getByDate(day),
  getMetadataInRange: async (from: DayKey, to: DayKey) => getDatabaseApi().entries.getMetadataInRange(from, to),
  getImagePreviewsInRange: async (from: DayKey, to: DayKey) =>
    getDatabaseApi().entries.getImagePreviewsInRange(from, to),
  upsert: async (draft: EntryDraft) => getDatabaseApi().entries.upsert(draft),
  delete: async (id: string) => void (await getDatabaseApi().entries.delete(id)),
  markFinished: async (id: string, isFinished: boolean) => getDatabaseApi().entries.markFinished(id, isFinished),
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
  /** Only without a range do the moments carry their summary. */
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
  getAll: async () => getDatabaseApi().relations.getAll(),
  getByEntryIdResolved: async (entryId: string) => getDatabaseApi().relations.getByEntryIdResolved(entryId),
}

export const pinnedRepository = {
  list: async () => getDatabaseApi().pinned.list(),
  status: async (target: PinTarget) => getDatabaseApi().pinned.status(target),
  pin: async (target: PinTarget) => getDatabaseApi().pinned.pin(target),
  unpin: async (pinnedId: string) => getDatabaseApi().pinned.unpin(pinnedId),
  reorder: async (orderedIds: string[]) => getDatabaseApi().pinned.reorder({ orderedIds }),
}
