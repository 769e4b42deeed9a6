import type { DatabaseApi } from '#shared/bridge/apis.ts'
import type { TypedIpc } from './typed-ipc.ts'

export function createDatabaseApi({
  createRequestMethod,
  createRequestMethods,
  createListenMethod,
}: TypedIpc): DatabaseApi {
  const deletePersona = createRequestMethod('db:reflectionPersonas:delete', 1)
  const listJournal = createRequestMethod('db:chats:listJournal', 1)
  const consumeChanges = createRequestMethod('db:changeMoments:consume', 1)
  const pruneChanges = createRequestMethod('db:changeMoments:prune', 1)

  return {
    init: createRequestMethod('db:init', 0),
    isInitialized: createRequestMethod('db:isInitialized', 0),
    entries: createRequestMethods('db:entries:', {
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
    moments: createRequestMethods('db:moments:', {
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
    threads: createRequestMethods('db:threads:', {
      getById: 1,
      getDetailById: 1,
      getAll: 0,
      getBrowseRows: 0,
      getByIdsForGraph: 1,
      update: 2,
      delete: 1,
    }),
    relations: createRequestMethods('db:relations:', { getAll: 2, getByEntryId: 1, getByEntryIdResolved: 1 }),
    pinned: createRequestMethods('db:pinned:', { list: 0, status: 1, pin: 1, unpin: 1, reorder: 1 }),
    settings: createRequestMethods('db:settings:', { get: 0, update: 1 }),
    entryAnalysis: createRequestMethods('db:entryAnalysis:', { getByEntryIds: 1 }),
    reflectionPersonas: {
      ...createRequestMethods('db:reflectionPersonas:', { list: 0, create: 1, update: 1, delete: 1 }),
      delete: (id) => deletePersona({ id }),
    },
    chats: {
      ...createRequestMethods('db:chats:', {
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
    chatMessages: createRequestMethods('db:chatMessages:', {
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
    entryReflections: createRequestMethods('db:entryReflections:', {
      listByEntryId: 1,
      create: 1,
      delete: 1,
      listUnsent: 1,
      saveUnsent: 1,
    }),
    changeMoments: {
      consume: (options) => consumeChanges(options?.limit),
      prune: (options) => pruneChanges(options?.olderThanMinutes),
      onWritten: createListenMethod('db:changeLogs:written'),
    },
  }
}
