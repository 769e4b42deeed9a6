// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ChangeLogRecord } from '#shared/change-log.ts'
import type { ChatMessageRecord, EntryReflectionListItem } from '#shared/chats.ts'
import type { PinnedListItem } from '#shared/pinned.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { renderHook } from '../testing/render-hook.tsx'
import { createChangeLogInvalidator } from './change-log-invalidator.ts'
import { useChangeLogWatcher } from './change-log-watcher.tsx'
import { useReflectionMessages } from './chats.ts'
import { useEntriesMetadataInRange } from './entries.ts'
import { useEntryChats } from './entry-chats.ts'
import { usePinnedList } from './pinned.ts'
import { createQueryClient } from './query-client.ts'
import { queryKeys } from './query-keys.ts'
import { useSettings } from './settings.ts'
import { useThreadBrowseList } from './threads.ts'

const DAY = '2026-05-04'

function createChange(table_name: string, fields: Partial<ChangeLogRecord> = {}): ChangeLogRecord {
  const none = { entity_id: null, entry_id: null, entry_date: null, moment_id: null, thread_id: null }
  return { id: 1, table_name, action: 'upsert', created_at: '2026-05-04 12:00:00', ...none, ...fields }
}
const createEntryChange = (fields: Partial<ChangeLogRecord> = {}) =>
  createChange('entries', { entry_id: 'entry', entry_date: DAY, ...fields })

/** Creates a cache that contains a result for each kind of query. None of them is outdated. */
function createCacheOfAllQueries() {
  const cache = createQueryClient()
  const { analysis, entries, entry, moments, pinned, syntheses, threads } = queryKeys
  const cachedKeys = {
    day: entry.byDate(DAY),
    'other day': entry.byDate('2026-05-03'),
    'list of entries': entries.metadataInRange('2026-05-01', '2026-05-31'),
    'list of images': entries.imagePreviewsInRange('2026-05-01', '2026-05-31'),
    'status of the day': analysis.entryScheduling(DAY),
    'status of other days': analysis.entrySchedulingByDates(['2026-05-03']),
    'analysis activity': analysis.activityStatus(),
    moment: moments.byId('moment'),
    'moments of an entry': moments.byEntry('entry'),
    'random moment': moments.random(),
    'random moment of a thread': threads.randomRelatedMoment('thread'),
    thread: threads.byId('thread'),
    threads: threads.list(),
    'mentions of a thread': threads.mentionDates('thread', '2026-01-01', '2026-12-31'),
    'threads of the entry': threads.relationsByEntry('entry'),
    'threads of another entry': threads.relationsByEntry('other'),
    chapter: syntheses.byPeriod({ kind: 'month', key: '2026-04' }),
    pins: pinned.list(),
    settings: queryKeys.settings(),
  }
  for (const key of Object.values(cachedKeys)) cache.setQueryData(key, 'something')
  for (const key of [cachedKeys['random moment'], cachedKeys['random moment of a thread']])
    cache.setQueryData(key, { id: 'moment' })
  cache.setQueryData(cachedKeys['list of entries'], [
    { id: 'entry', entry_date: DAY, word_count: 1, is_finished: false },
  ])
  const listOutdated = () =>
    Object.keys(cachedKeys).filter(
      (name) => cache.getQueryState(cachedKeys[name as keyof typeof cachedKeys])?.isInvalidated,
    )
  const markAllAsFresh = () => {
    for (const key of Object.values(cachedKeys)) cache.setQueryData(key, (data: unknown) => data)
  }
  return { cache, listOutdated, markAllAsFresh }
}

const queriesWithMoments = ['moment', 'moments of an entry', 'thread', 'threads', 'mentions of a thread']
const randomMoments = ['random moment', 'random moment of a thread']

test.each<[string, ChangeLogRecord[], string[]]>([
  ['a saved entry', [createEntryChange()], ['day', 'list of entries', 'list of images', 'status of the day']],
  [
    'a finished or deleted entry',
    [createEntryChange({ action: 'status_change' })],
    ['day', 'list of entries', 'list of images', 'status of the day', 'status of other days'],
  ],
  [
    'an analysed entry',
    [createChange('entry_analysis', { entry_id: 'entry' })],
    ['list of entries', 'list of images', 'status of the day', 'status of other days', 'analysis activity', 'chapter'],
  ],
  [
    'a moment',
    [createChange('moments', { entry_id: 'entry', moment_id: 'other' })],
    [...queriesWithMoments, 'threads of the entry', 'pins'],
  ],
  ['a quote', [createChange('quotes', { moment_id: 'other' })], queriesWithMoments],
  [
    'a quote of the random moment',
    [createChange('quotes', { moment_id: 'moment' })],
    [...queriesWithMoments, ...randomMoments],
  ],
  [
    'a renamed thread',
    [createChange('threads', { thread_id: 'thread' })],
    ['thread', 'threads', 'threads of the entry', 'threads of another entry', 'pins'],
  ],
  [
    'a relation between a moment and a thread',
    [createChange('relations', { entry_id: 'entry', moment_id: 'moment', thread_id: 'thread' })],
    [...queriesWithMoments, 'random moment of a thread', 'threads of the entry', 'threads of another entry'],
  ],
  ['the settings and the pins', [createChange('settings'), createChange('pinned_items')], ['pins', 'settings']],
  ['the chapters', [createChange('syntheses')], ['chapter']],
  ['a table that no query reads', [createChange('embeddings', { moment_id: 'moment' })], []],
])('a change of %s invalidates only the queries that show it', (_name, changes, expected) => {
  const { cache, listOutdated } = createCacheOfAllQueries()
  createChangeLogInvalidator(cache).applyChanges(changes)
  expect(listOutdated().toSorted()).toEqual(expected.toSorted())
})

test('refreshes lists of entries at once for a new day, but only once a minute while the user is typing', () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 4, 12) })
  onTestFinished(() => void vi.useRealTimers())
  const { cache, listOutdated, markAllAsFresh } = createCacheOfAllQueries()
  const { applyChanges } = createChangeLogInvalidator(cache)
  const refreshesListsAfter = (seconds: number, lastChange: ChangeLogRecord) => {
    markAllAsFresh()
    vi.advanceTimersByTime(seconds * 1000)
    applyChanges([lastChange])
    return listOutdated().includes('list of entries')
  }
  expect(refreshesListsAfter(0, createEntryChange())).toBe(true)
  expect(refreshesListsAfter(10, createEntryChange())).toBe(false)
  expect(refreshesListsAfter(10, createEntryChange())).toBe(false)
  expect(refreshesListsAfter(40, createEntryChange())).toBe(true)

  applyChanges([createEntryChange({ entry_id: 'new', entry_date: '2026-05-05' })])
  expect(listOutdated()).toContain('status of other days')
  expect(refreshesListsAfter(59, createEntryChange({ entry_id: 'elsewhere', entry_date: '2031-01-01' }))).toBe(false)
  expect(refreshesListsAfter(1, createEntryChange())).toBe(true)
})

test('reads the change log in batches after the journal is opened, and once more for all notices that arrive meanwhile', async () => {
  let isOpen = false
  let unreadChangeCount = 0
  const bridge = installFakeBridge({
    'db:isInitialized': () => isOpen,
    'db:changeMoments:consume': (limit = 0) => {
      const count = Math.min(limit, unreadChangeCount)
      unreadChangeCount -= count
      return Array.from({ length: count }, () => createEntryChange())
    },
  })
  const countReads = () => bridge.callsOf('db:changeMoments:consume').length
  const waitForPossibleReads = () => new Promise((resolve) => setTimeout(resolve, 20))
  const screen = renderHook(useChangeLogWatcher)
  await waitForPossibleReads()
  expect(countReads()).toBe(0)

  unreadChangeCount = 1000
  isOpen = true
  await vi.waitFor(() => expect(countReads()).toBe(3))
  expect(unreadChangeCount).toBe(0)
  expect(bridge.callsOf('db:changeMoments:prune')).toEqual([[1440]])

  for (let notice = 0; notice < 5; notice++) bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(countReads()).toBe(5))

  screen.close()
  bridge.notify('db:changeLogs:written')
  await waitForPossibleReads()
  expect(countReads()).toBe(5)
})

test('continues to read the change log after an error', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => error.mockRestore())
  const bridge = installFakeBridge({
    'db:changeMoments:consume': () => {
      throw new Error('The journal is locked')
    },
  })
  renderHook(useChangeLogWatcher)
  await vi.waitFor(() => expect(error).toHaveBeenCalledOnce())
  bridge.answer({ 'db:changeMoments:consume': () => [] })
  bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(bridge.callsOf('db:changeMoments:consume')).toHaveLength(2))
})

test('reads a changed list only once, and does not render the screen again if the list is the same', async () => {
  const createThread = (id: string, name: string) => ({
    id,
    name,
    type: 'WORK' as const,
    relation_count: 2,
    latest_mention_at: DAY,
    activity: { fromDate: '2025-05-06', toDate: DAY, weeklyCounts: [0, 2] },
  })
  let changes: ChangeLogRecord[] = []
  const bridge = installFakeBridge({
    'db:changeMoments:consume': () => changes.splice(0),
    'db:threads:getBrowseRows': () => [createThread('a', 'Garden'), createThread('b', 'Choir')],
  })
  const screen = renderHook(() => {
    useChangeLogWatcher()
    const { data: days } = useEntriesMetadataInRange('2026-05-01', '2026-05-31')
    return { days, threads: useThreadBrowseList().data }
  })
  await vi.waitFor(() => expect(screen.result.threads).toHaveLength(2))
  const { result, renderCount } = screen
  const countThreadReads = () => bridge.callsOf('db:threads:getBrowseRows').length

  changes = [
    createChange('moments'),
    createChange('relations'),
    createChange('threads', { thread_id: 'a' }),
    createChange('quotes'),
  ]
  bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(countThreadReads()).toBe(2))
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(countThreadReads()).toBe(2)
  expect(bridge.callsOf('db:entries:getMetadataInRange')).toHaveLength(1)
  expect(screen.renderCount).toBe(renderCount)

  bridge.answer({ 'db:threads:getBrowseRows': () => [createThread('a', 'Garden'), createThread('b', 'Singing')] })
  changes = [createChange('threads', { thread_id: 'b' })]
  bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(screen.result.threads?.[1]?.name).toBe('Singing'))
  expect(screen.result.days).toBe(result.days)
  expect(screen.renderCount).toBe(renderCount + 1)
})

test('shows the messages, names and pins of another device after a sync', async () => {
  const bridge = installFakeBridge()
  const screen = renderHook(() => {
    useChangeLogWatcher()
    return [
      useReflectionMessages('chat').data?.length,
      useEntryChats('entry').data?.[0]?.name,
      usePinnedList().data?.length,
      useSettings().settings?.display_name,
    ]
  })
  await vi.waitFor(() => expect(screen.result).toEqual([0, undefined, 0, null]))

  bridge.answer({
    'db:chatMessages:listByChatId': () => [{ id: 'message' } as ChatMessageRecord],
    'db:entryReflections:listByEntryId': () => [{ id: 'chat', name: 'The lake' } as EntryReflectionListItem],
    'db:pinned:list': () => [{ id: 'pin' } as PinnedListItem],
    'db:settings:get': () => ({ ...DEFAULT_SETTINGS, display_name: 'Ada' }),
  })
  // The status is "partial" while images are still waiting to be uploaded. That can take hours.
  for (const status of ['syncing', 'partial'] as const) {
    bridge.notify('sync:status-changed', { status, lastSyncCompletedAt: null })
  }
  await vi.waitFor(() => expect(screen.result).toEqual([1, 'The lake', 1, 'Ada']))
})
