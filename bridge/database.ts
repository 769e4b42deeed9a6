import type { DatabaseApi } from '#shared/bridge/apis.ts'
import type { TypedIpc } from './typed-ipc.ts'

export function createDatabaseApi({
  requestMethodWithArgs,
  requestMethodsWithArgs,
  listenMethod,
}: TypedIpc): DatabaseApi {
  const deletePersona = requestMethodWithArgs('db:reflectionPersonas:delete', 1)
  const listJournal = requestMethodWithArgs('db:chats:listJournal', 1)
  const consumeChanges = requestMethodWithArgs('db:changeMoments:consume', 1)
  const pruneChanges = requestMethodWithArgs('db:changeMoments:prune', 1)

  return {
    init: requestMethodWithArgs('db:init', 0),
    isInitialized: requestMethodWithArgs('db:isInitialized', 0),
    entries: requestMethodsWithArgs('db:entries:', {
      loadDemo: 0,
      getByDate: 1,
      getById: 1,
      getMetadataInRange: 2,
      getImagePreviewsInRange: 2,
      getOldestDate: 0,
      pickRandomDate: 1,
      upsert: 1,
      delete: 1,
      markFinished: 3,
      getStaleDrafts: 2,
      markManyFinished: 1,
      finishOldestUnfinished: 1,
    }),
    moments: requestMethodsWithArgs('db:moments:', {
      getById: 1,
      getByEntryId: 1,
      getByThreadIdPage: 2,
      getDatesByThreadIdInRange: 3,
      getDatesInRange: 2,
      getAll: 1,
      getMonthCounts: 0,
      getByIdsForGraph: 1,
      getRandomResurface: 0,
      getRandomByThreadId: 1,
      delete: 1,
    }),
    threads: requestMethodsWithArgs('db:threads:', {
      getById: 1,
      getDetailById: 1,
      getAll: 0,
      getBrowseRows: 0,
      getByIdsForGraph: 1,
      update: 2,
      delete: 1,
    }),
    relations: requestMethodsWithArgs('db:relations:', { getAll: 2, getByEntryId: 1, getByEntryIdResolved: 1 }),
    pinned: requestMethodsWithArgs('db:pinned:', { list: 0, status: 1, pin: 1, unpin: 1, reorder: 1 }),
    settings: requestMethodsWithArgs('db:settings:', { get: 0, update: 1 }),
    entryAnalysis: requestMethodsWithArgs('db:entryAnalysis:', { getByEntryIds: 1 }),
    reflectionPersonas: {
      ...requestMethodsWithArgs('db:reflectionPersonas:', { list: 0, create: 1, update: 1, delete: 1 }),
      delete: (id) => deletePersona({ id }),
    },
    chats: {
      ...requestMethodsWithArgs('db:chats:', {
        listJournal: 1,
        getOldestJournalDate: 0,
        list: 0,
        getById: 1,
        create: 1,
        rename: 2,
        updateModel: 2,
        updatePersona: 2,
        updateJournalMemory: 2,
        bumpUpdatedAt: 1,
        delete: 1,
        getNewChatDraft: 0,
        saveNewChatDraft: 1,
      }),
      listJournal: (fromDate, toDate) => listJournal({ fromDate, toDate }),
    },
    chatMessages: requestMethodsWithArgs('db:chatMessages:', {
      listByChatId: 2,
      append: 1,
      getUnsent: 1,
      saveUnsent: 2,
      deleteFrom: 3,
      getRewind: 1,
      stageRewind: 3,
      updateRewindDraft: 3,
      restoreRewind: 1,
      commitRewind: 4,
    }),
    entryReflections: requestMethodsWithArgs('db:entryReflections:', {
      listByEntryId: 1,
      create: 1,
      delete: 1,
      listUnsent: 1,
      saveUnsent: 1,
    }),
    changeMoments: {
      consume: (options) => consumeChanges(options?.limit),
      prune: (options) => pruneChanges(options?.olderThanMinutes),
      onWritten: listenMethod('db:changeLogs:written'),
    },
  }
}
