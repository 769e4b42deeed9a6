/**
 * A fake main process for tests and development pages. The page uses the real bridge, but the answers to its requests
 * are made up. By default, they describe an open journal that has no moments, threads or chapters. The page can change
 * the entries and settings of this journal.
 */

import { publishBridge } from '#bridge/index.ts'
import type { PageIpc } from '#bridge/typed-ipc.ts'
import type { EntryRow } from '#db/records/journal.ts'
import type { AppStateKind, AppStateSnapshot } from '#shared/app-state.ts'
import type { BridgeGlobals } from '#shared/bridge/apis.ts'
import type { NoticeChannel, Notices, RequestChannel, Requests } from '#shared/bridge/contract.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'

/**
 * Functions that answer the requests of the page, by channel. They may return a promise, or throw to let the request
 * fail.
 */
export type FakeAnswers = {
  /**
   * The parameters and result come from `Requests`, so an answer that doesn't fit its channel is a
   * type error. A channel that is left out keeps its default answer.
   */
  [Channel in RequestChannel]?: (
    ...args: Parameters<Requests[Channel]>
  ) => ReturnType<Requests[Channel]> | Promise<ReturnType<Requests[Channel]>>
}

export interface FakeBridge {
  /** The API objects that the page finds in `globalThis`. */
  page: BridgeGlobals
  /** All requests and messages of the page, in order. */
  calls: [channel: string, ...args: unknown[]][]
  /** Changes how the fake main process answers requests on the given channels. */
  answer(answers: FakeAnswers): void
  /** Sends a notice to the page, as the main process does. */
  notify<Channel extends NoticeChannel>(channel: Channel, ...payload: Parameters<Notices[Channel]>): void
  /**
   * False before the first listener is added and again after the last one is removed. A notice
   * sent at such a time reaches nobody and isn't kept for later.
   */
  hasListener(channel: NoticeChannel): boolean
  /** Returns the arguments of each request on a channel. */
  callsOf(channel: string): unknown[][]
}

/**
 * Installs a fake bridge in the page. The bridge is the set of functions with which the page calls the main process. An
 * existing bridge is replaced.
 */
export function installFakeBridge(answers: FakeAnswers = {}): FakeBridge {
  // The given answers come last, so they win over the defaults. The spread makes a new object,
  // which `answer` can change without touching the caller's. A channel given as `undefined` also
  // replaces its default, and its requests then fail.
  const currentAnswers: FakeAnswers = { ...createDefaultRequestAnswers(), ...answers }
  const listeners: Listeners = new Map()
  const calls: FakeBridge['calls'] = []
  const page: Record<string, unknown> = {}

  // Collects the API objects by name, so that they can be both copied to `globalThis` and returned
  // as `page`.
  const exposeToPage = (name: string, value: unknown) => {
    page[name] = value
  }
  // Fixed values, so the page sees the same platform whichever system the tests run on.
  const environment = { platform: 'linux', isDev: true, localSupabasePublishableKey: null }
  publishBridge(createFakeIpc(currentAnswers, listeners, calls), exposeToPage, environment)
  // This must follow `publishBridge`, which fills `page`. The globals stay after a test ends,
  // until another call replaces them.
  Object.assign(globalThis, page)

  return {
    page: page as unknown as BridgeGlobals,
    calls,
    // Changes the same object that `request` reads, so the new answers apply from the next
    // request. A request whose answer function was already called still gets the old result.
    answer: (changes) => void Object.assign(currentAnswers, changes),
    notify(channel, ...payload) {
      // Loops over a copy of the set, because a listener may add or remove listeners while it
      // runs. The payload is cloned again for each listener, so one can't change what the next
      // receives. The listeners run before `notify` returns, and an error in one of them stops the
      // loop and reaches the caller.
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(...structuredClone(payload))
    },
    // Checks the size, because an empty set stays in the map after its last listener is removed.
    hasListener: (channel) => (listeners.get(channel)?.size ?? 0) > 0,
    // Drops the channel name from each record. If `calls` is `[['db:entries:getById', 'a'],
    // ['db:init']]`, then `callsOf('db:entries:getById')` returns `[['a']]`. Messages sent without
    // an answer are found too.
    callsOf: (channel) => calls.filter(([called]) => called === channel).map(([, ...args]) => args),
  }
}

/**
 * The listeners of each channel, shared by `on`, which fills the sets, and `notify`, which calls
 * what they hold.
 */
type Listeners = Map<string, Set<(...args: unknown[]) => void>>

/**
 * Creates the page's connection to the fake main process. Each request and message from the page is added to `calls`.
 */
function createFakeIpc(answers: FakeAnswers, listeners: Listeners, calls: FakeBridge['calls']): PageIpc {
  return {
    // Because the function is async, a missing answer or an error in an answer rejects the promise
    // instead of throwing at the caller.
    async request(channel, ...args) {
      // Recorded before the answer is looked up, so failed requests are listed too.
      calls.push([channel, ...args])
      // Looked up anew for each request, so that `answer` can change it at any time. The cast is
      // needed because the channels have different parameter types.
      const answer = answers[channel as RequestChannel] as ((...args: unknown[]) => unknown) | undefined
      if (!answer) throw new Error(`The fake bridge has no answer to '${channel}'`)
      // Clones in both directions, since real messages between processes are copies as well.
      // Without this, the page could change the stored entries or `DEFAULT_SETTINGS` through an
      // object it was given. A value that can't be cloned, such as a function, makes the request
      // fail. The answer is awaited first, because a promise can't be cloned.
      return structuredClone(await answer(...structuredClone(args)))
    },
    send: (channel, ...args) => void calls.push([channel, ...args]),
    on(channel, listener) {
      // A new function for each registration. The set would otherwise merge two registrations of
      // the same listener, and removing one would remove both.
      const registration = (...args: unknown[]) => listener(...args)
      const registrations = listeners.get(channel) ?? new Set()
      listeners.set(channel, registrations.add(registration))
      // Removes just this registration. Calling it a second time does nothing.
      return () => registrations.delete(registration)
    },
  }
}

export const FAKE_USER = { id: '5a3f0a52-6d0e-4c1b-9d5e-2f6d1c9b7a10', email: 'ada@example.com' }

/** Creates the snapshot of an app state. All services are available in it, unless `change` says otherwise. */
export function appStateSnapshot(appState: AppStateKind, change: Partial<AppStateSnapshot> = {}): AppStateSnapshot {
  // `change` replaces whole properties and isn't merged deeper. To turn off one capability, pass
  // the complete `capabilities` object.
  return {
    appState,
    journalUpdate: { status: 'complete', processed: 0 },
    serviceStatus: { hasInternet: true, isSupabaseAvailable: true },
    capabilities: { canUseAuth: true, canUseOnboarding: true, canUseSync: true, canUseAI: true },
    availabilityReason: 'ok',
    user: appState === 'NO_USER' ? null : FAKE_USER,
    ...change,
  }
}

/**
 * Called once for each installed bridge, so every bridge starts with its own empty entries and
 * default settings. The answers listed directly here keep no state: saving a draft, for example,
 * doesn't change what the next request for it returns.
 */
function createDefaultRequestAnswers(): FakeAnswers {
  return {
    ...createAppRequestAnswers(),
    ...createEntryRequestAnswers(),
    ...createSettingsRequestAnswers(),
    ...createCryptoRequestAnswers(),

    'db:init': () => ({ success: true, restored: false }),
    'db:isInitialized': () => true,
    'db:moments:getById': () => null,
    'db:moments:getByEntryId': () => [],
    'db:moments:getByThreadIdPage': () => ({ moments: [], nextCursor: null, totalCount: 0 }),
    'db:moments:getDatesByThreadIdInRange': () => [],
    'db:moments:getDatesInRange': () => [],
    'db:moments:getAll': () => ({ moments: [], nextCursor: null }),
    'db:moments:getMonthCounts': () => [],
    'db:moments:getByIdsForGraph': () => [],
    'db:moments:getRandomResurface': () => null,
    'db:moments:getRandomByThreadId': () => null,
    'db:threads:getById': () => null,
    'db:threads:getDetailById': () => null,
    'db:threads:getAll': () => [],
    'db:threads:getBrowseRows': () => [],
    'db:threads:getByIdsForGraph': () => [],
    'db:relations:getAll': () => [],
    'db:relations:getByEntryId': () => [],
    'db:relations:getByEntryIdResolved': () => [],
    'db:pinned:list': () => [],
    'db:pinned:status': () => ({ isPinned: false, pinnedId: null }),
    'db:entryAnalysis:getByEntryIds': () => [],
    'db:changeMoments:consume': () => [],
    'db:changeMoments:prune': () => ({ success: true }),
    'db:chats:listJournal': () => [],
    'db:chats:getOldestJournalDate': () => null,
    'db:chats:list': () => [],
    'db:chats:getById': () => null,
    'db:chats:getNewChatDraft': () => '',
    'db:chats:saveNewChatDraft': () => {},
    'db:chatMessages:listByChatId': () => [],
    'db:chatMessages:getRewind': () => null,
    'db:chatMessages:getUnsent': () => '',
    'db:chatMessages:saveUnsent': () => {},
    'db:entryReflections:listByEntryId': () => [],
    'db:entryReflections:listUnsent': () => [],
    'db:entryReflections:saveUnsent': () => {},
    'db:reflectionPersonas:list': () => [],
    'chat:turn:get': () => null,
    'chat:attention:get': () => null,
    'analysis:retryPending': () => {},
    'analysis:getEntrySchedulingStatuses': () => ({}),
    'analysis:getOutdatedCount': () => ({ count: 0 }),
    'synthesis:getState': () => ({ kind: 'missing' }),
    'synthesis:getQueueState': () => ({ kind: 'idle' }),
    'search:query': () => ({ results: [], nextCursor: null }),
    'sync:getStatus': () => ({ status: 'idle', lastSyncCompletedAt: null }),
    'attachments:readImage': () => ({ status: 'missing' }),
    'attachments:getForThread': () => [],
    'attachments:getForMoment': () => [],
  }
}

function createAppRequestAnswers(): FakeAnswers {
  // Stays the same for the life of the bridge: minimizing or maximizing is accepted but doesn't
  // change it. A test that needs another state must replace the answer.
  const windowState = { isMaximized: false, isFullScreen: false, isFocused: true }
  return {
    'app-state:get': () => appStateSnapshot('APP_UNLOCKED'),
    'app-state:refresh-service-status': () => ({ hasInternet: true, isSupabaseAvailable: true }),
    'app-state:set-session-valid': () => ({ success: true }),
    'app-state:update-access-token': () => ({ success: true }),
    'app-state:clear-all-data': () => ({ success: true }),
    'user-cache:exists': () => true,
    'onboarding:get-step': () => null,
    'onboarding:get-user-info': () => null,
    'onboarding:start': () => ({ success: true }),
    'onboarding:update-step': () => ({ success: true }),
    'onboarding:complete': () => ({ success: true }),
    'app-update:get-state': () => ({ status: 'idle', version: null, mandatory: false }),
    'app-update:is-ready': () => false,
    'app-update:request-installation': () => false,
    'app-update:retry-mandatory': () => false,
    'shell:getPendingDeepLink': () => null,
    'shell:openExternal': () => {},
    'window:get-state': () => windowState,
    'window:minimize': () => {},
    'window:toggle-maximize': () => {},
    'app:request-quit': () => {},
  }
}

function createEntryRequestAnswers(): FakeAnswers {
  // The key is `entry_date`, so there is at most one entry per date. All answers below share this
  // map.
  const entries = new Map<string, EntryRow>()
  // Searches all values, because the map is keyed by date and not by id. Gives null for an unknown
  // id.
  const byId = (id: string) => [...entries.values()].find((entry) => entry.id === id) ?? null
  // Dates are compared and sorted as text, which matches the calendar for a form such as
  // 2024-03-09. Both ends of a range are included. The "random" date is the one that was inserted
  // first, so tests can predict it.
  return {
    'db:entries:getByDate': (date) => entries.get(date) ?? null,
    'db:entries:getById': byId,
    'db:entries:getMetadataInRange': (from, to) =>
      [...entries.values()].filter(({ entry_date }) => from <= entry_date && entry_date <= to),
    'db:entries:getImagePreviewsInRange': () => [],
    'db:entries:getOldestDate': () => [...entries.keys()].sort()[0] ?? null,
    'db:entries:pickRandomDate': () => [...entries.keys()][0] ?? null,
    'db:entries:getStaleDrafts': () => [],
    'db:entries:upsert': ({ entry_date, content = null }) => {
      const now = new Date().toISOString()
      // The order matters: values for a new entry, then the stored entry, then what this request
      // changes. Saving '2024-03-09' with content 'a' creates an id. Saving that date again with
      // 'b' keeps the id and `is_finished`, but replaces the content. If `content` is left out, it
      // becomes null.
      const entry: EntryRow = {
        id: crypto.randomUUID(),
        is_finished: false,
        word_count: null,
        deleted_at: null,
        ...entries.get(entry_date),
        entry_date,
        content,
        updated_at: now,
        sync_status: 'dirty',
      }
      entries.set(entry_date, entry)
      return entry
    },
    'db:entries:markFinished': (id, is_finished) => {
      const entry = byId(id)
      // Stores a changed copy and leaves `updated_at` and `sync_status` alone. An unknown id
      // changes nothing, but the request still reports success.
      if (entry) entries.set(entry.entry_date, { ...entry, is_finished })
      return { success: true }
    },
  }
}

function createSettingsRequestAnswers(): FakeAnswers {
  // Each update puts a new object here, so the shared `DEFAULT_SETTINGS` is never modified. The
  // merge is shallow: a nested object in `change` replaces the old one completely.
  let settings = DEFAULT_SETTINGS
  return {
    'db:settings:get': () => settings,
    'db:settings:update': (change) => {
      settings = { ...settings, ...change }
      return settings
    },
  }
}

/**
 * These answers don't affect each other or the app state. After `crypto:lock`, `app-state:get`
 * still returns what it did before, so a test of locking must change that answer itself.
 */
function createCryptoRequestAnswers(): FakeAnswers {
  return {
    'crypto:setup': () => ({ success: true }),
    'crypto:unlock': () => ({ success: true }),
    'crypto:autoUnlock': () => ({ success: false, tried: false, reason: 'prompt_required' }),
    'crypto:restoreCacheFromRemote': () => ({ success: true }),
    'crypto:lock': () => ({ success: true }),
    'crypto:hasRecoveryKey': () => true,
    'crypto:getUnlockPreferences': () => ({
      mode: 'always_ask',
      isSupported: { always_ask: true, remember_on_device: true, biometric: false },
      hasRememberedCredential: false,
    }),
  }
}
