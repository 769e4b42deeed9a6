// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ChangeLogRecord } from '#shared/change-log.ts'
import type { ChatMessageRecord, EntryReflectionListItem } from '#shared/chats.ts'
import type { PinnedListItem } from '#shared/pinned.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { runHook } from '../testing/run-hook.tsx'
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

function change(table_name: string, fields: Partial<ChangeLogRecord> = {}): ChangeLogRecord {
  const none = { entity_id: null, entry_id: null, entry_date: null, moment_id: null, thread_id: null }
  return { id: 1, table_name, action: 'upsert', created_at: '2026-05-04 12:00:00', ...none, ...fields }
}
const dayChange = (fields: Partial<ChangeLogRecord> = {}) =>
  change('entries', { entry_id: 'entry', entry_date: DAY, ...fields })

/** Something of everything that the window shows, all of it up to date. */
function cacheOfWholeWindow() {
  const cache = createQueryClient()
  const { analysis, entries, entry, moments, pinned, syntheses, threads } = queryKeys
  const shown = {
    day: entry.byDate(DAY),
    'other day': entry.byDate('2026-05-03'),
    'list of days': entries.metadataInRange('2026-05-01', '2026-05-31'),
    'list of images': entries.imagePreviewsInRange('2026-05-01', '2026-05-31'),
    'status of the day': analysis.entryScheduling(DAY),
    'status of other days': analysis.entrySchedulingByDates(['2026-05-03']),
    'analysis activity': analysis.activityStatus(),
    moment: moments.byId('moment'),
    'moments of an entry': moments.byEntry('entry'),
    memory: moments.random(),
    'memory of a thread': threads.randomRelatedMoment('thread'),
    thread: threads.byId('thread'),
    threads: threads.list(),
    'mentions of a thread': threads.mentionDates('thread', '2026-01-01', '2026-12-31'),
    'threads of the entry': threads.relationsByEntry('entry'),
    'threads of another entry': threads.relationsByEntry('other'),
    chapter: syntheses.byPeriod({ kind: 'month', key: '2026-04' }),
    pins: pinned.list(),
    settings: queryKeys.settings(),
  }
  for (const key of Object.values(shown)) cache.setQueryData(key, 'something')
  for (const key of [shown.memory, shown['memory of a thread']]) cache.setQueryData(key, { id: 'moment' })
  cache.setQueryData(shown['list of days'], [{ id: 'entry', entry_date: DAY, word_count: 1, is_finished: false }])
  const outdated = () =>
    Object.keys(shown).filter((name) => cache.getQueryState(shown[name as keyof typeof shown])?.isInvalidated)
  const seeEverything = () => {
    for (const key of Object.values(shown)) cache.setQueryData(key, (data: unknown) => data)
  }
  return { cache, outdated, seeEverything }
}

const memoryViews = ['moment', 'moments of an entry', 'thread', 'threads', 'mentions of a thread']
const memories = ['memory', 'memory of a thread']

test.each<[string, ChangeLogRecord[], string[]]>([
  ['a written day', [dayChange()], ['day', 'list of days', 'list of images', 'status of the day']],
  [
    'a finished or deleted day',
    [dayChange({ action: 'status_change' })],
    ['day', 'list of days', 'list of images', 'status of the day', 'status of other days'],
  ],
  [
    'an analysed day',
    [change('entry_analysis', { entry_id: 'entry' })],
    ['list of days', 'list of images', 'status of the day', 'status of other days', 'analysis activity', 'chapter'],
  ],
  [
    'a moment',
    [change('moments', { entry_id: 'entry', moment_id: 'other' })],
    [...memoryViews, 'threads of the entry', 'pins'],
  ],
  ['a quote', [change('quotes', { moment_id: 'other' })], memoryViews],
  [
    'a quote of the moment that was brought back',
    [change('quotes', { moment_id: 'moment' })],
    [...memoryViews, ...memories],
  ],
  [
    'a renamed thread',
    [change('threads', { thread_id: 'thread' })],
    ['thread', 'threads', 'threads of the entry', 'threads of another entry', 'pins'],
  ],
  [
    'a tie between moment and thread',
    [change('relations', { entry_id: 'entry', moment_id: 'moment', thread_id: 'thread' })],
    [...memoryViews, 'memory of a thread', 'threads of the entry', 'threads of another entry'],
  ],
  ['settings and pins', [change('settings'), change('pinned_items')], ['pins', 'settings']],
  ['chapters, without naming one', [change('syntheses')], ['chapter']],
  ['what the window does not know', [change('embeddings', { moment_id: 'moment' })], []],
])('%s makes outdated what shows it, and nothing else', (_what, changes, expected) => {
  const { cache, outdated } = cacheOfWholeWindow()
  createChangeLogInvalidator(cache).applyChanges(changes)
  expect(outdated().toSorted()).toEqual(expected.toSorted())
})

test('while someone writes on, lists of days are read again once a minute, but at once for a new day', () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 4, 12) })
  onTestFinished(() => void vi.useRealTimers())
  const { cache, outdated, seeEverything } = cacheOfWholeWindow()
  const { applyChanges } = createChangeLogInvalidator(cache)
  const readsListsAfter = (seconds: number, written: ChangeLogRecord) => {
    seeEverything()
    vi.advanceTimersByTime(seconds * 1000)
    applyChanges([written])
    return outdated().includes('list of days')
  }
  expect(readsListsAfter(0, dayChange())).toBe(true)
  expect(readsListsAfter(10, dayChange())).toBe(false)
  expect(readsListsAfter(10, dayChange())).toBe(false)
  expect(readsListsAfter(40, dayChange())).toBe(true)

  applyChanges([dayChange({ entry_id: 'new', entry_date: '2026-05-05' })])
  expect(outdated()).toContain('status of other days')
  expect(readsListsAfter(59, dayChange({ entry_id: 'elsewhere', entry_date: '2031-01-01' }))).toBe(false)
  expect(readsListsAfter(1, dayChange())).toBe(true)
})

test('the feed is read in batches once the journal is open, and notices during a run lead to one more', async () => {
  let isOpen = false
  let waiting = 0
  const bridge = installFakeBridge({
    'db:isInitialized': () => isOpen,
    'db:changeMoments:consume': (limit = 0) => {
      const count = Math.min(limit, waiting)
      waiting -= count
      return Array.from({ length: count }, () => dayChange())
    },
  })
  const runs = () => bridge.callsOf('db:changeMoments:consume').length
  const settled = () => new Promise((resolve) => setTimeout(resolve, 20))
  const screen = runHook(useChangeLogWatcher)
  await settled()
  expect(runs()).toBe(0)

  waiting = 1000
  isOpen = true
  await vi.waitFor(() => expect(runs()).toBe(3))
  expect(waiting).toBe(0)
  expect(bridge.callsOf('db:changeMoments:prune')).toEqual([[1440]])

  for (let notice = 0; notice < 5; notice++) bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(runs()).toBe(5))

  screen.close()
  bridge.notify('db:changeLogs:written')
  await settled()
  expect(runs()).toBe(5)
})

test('a failed read of the feed does not end it', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => error.mockRestore())
  const bridge = installFakeBridge({
    'db:changeMoments:consume': () => {
      throw new Error('The journal is locked')
    },
  })
  runHook(useChangeLogWatcher)
  await vi.waitFor(() => expect(error).toHaveBeenCalledOnce())
  bridge.answer({ 'db:changeMoments:consume': () => [] })
  bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(bridge.callsOf('db:changeMoments:consume')).toHaveLength(2))
})

test('a list is read again once, and a screen whose list did not change is not drawn again', async () => {
  const thread = (id: string, name: string) => ({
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
    'db:threads:getBrowseRows': () => [thread('a', 'Garden'), thread('b', 'Choir')],
  })
  const screen = runHook(() => {
    useChangeLogWatcher()
    const { data: days } = useEntriesMetadataInRange('2026-05-01', '2026-05-31')
    return { days, threads: useThreadBrowseList().data }
  })
  await vi.waitFor(() => expect(screen.result.threads).toHaveLength(2))
  const { result, drawings } = screen
  const reads = () => bridge.callsOf('db:threads:getBrowseRows').length

  changes = [change('moments'), change('relations'), change('threads', { thread_id: 'a' }), change('quotes')]
  bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(reads()).toBe(2))
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(reads()).toBe(2)
  expect(bridge.callsOf('db:entries:getMetadataInRange')).toHaveLength(1)
  expect(screen.drawings).toBe(drawings)

  bridge.answer({ 'db:threads:getBrowseRows': () => [thread('a', 'Garden'), thread('b', 'Singing')] })
  changes = [change('threads', { thread_id: 'b' })]
  bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(screen.result.threads?.[1]?.name).toBe('Singing'))
  expect(screen.result.days).toBe(result.days)
  expect(screen.drawings).toBe(drawings + 1)
})

test('what another device said and named shows once it is synchronised', async () => {
  const bridge = installFakeBridge()
  const screen = runHook(() => {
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
  // Photos may wait to be sent for hours, and as long no cycle is complete.
  for (const status of ['syncing', 'partial'] as const) {
    bridge.notify('sync:status-changed', { status, lastSyncCompletedAt: null })
  }
  await vi.waitFor(() => expect(screen.result).toEqual([1, 'The lake', 1, 'Ada']))
})
