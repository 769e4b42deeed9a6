import { expect, test, vi } from 'vitest'
import type { BridgeGlobals } from '#shared/bridge/apis.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { publishBridge } from './index.ts'

/**
 * Publishes the API objects in a test page. Returns them, what they have sent, and a function that sends them a notice.
 */
function openPage(
  environment = { platform: 'linux', isDev: true, localSupabasePublishableKey: 'local' as string | null },
) {
  const sent: unknown[][] = []
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>()
  const page: Record<string, unknown> = {}
  publishBridge(
    {
      request: async (channel, ...args) => void sent.push([channel, ...args]),
      send: (channel, ...args) => void sent.push([channel, ...args]),
      on(channel, listener) {
        const set = listeners.get(channel) ?? new Set()
        listeners.set(channel, set.add(listener))
        return () => set.delete(listener)
      },
    },
    (name, value) => {
      page[name] = value
    },
    environment,
  )
  const notify = (channel: string, ...args: unknown[]) => {
    for (const listener of listeners.get(channel) ?? []) listener(...args)
  }
  return { page: page as unknown as BridgeGlobals, sent, notify }
}

const month: SynthesisPeriod = { kind: 'month', key: '2024-03' }

test.each<[string, (page: BridgeGlobals) => unknown, unknown[]]>([
  [
    'passes its arguments on',
    (p) => p.database.entries.getMetadataInRange('a', 'b'),
    ['db:entries:getMetadataInRange', 'a', 'b'],
  ],
  [
    'sends a persona id in an object',
    (p) => p.database.reflectionPersonas.delete('p'),
    ['db:reflectionPersonas:delete', { id: 'p' }],
  ],
  [
    'sends two days in an object',
    (p) => p.database.chats.listJournal('a', 'b'),
    ['db:chats:listJournal', { fromDate: 'a', toDate: 'b' }],
  ],
  [
    'sends a reflection id in an object',
    (p) => p.shellAPI.showReflectionContextMenu('r'),
    ['reflection:show-context-menu', { reflectionId: 'r' }],
  ],
  [
    'sends the month and section of a gallery in an object',
    (p) => p.synthesis.getGalleryOptions(month, 't'),
    ['synthesis:getGalleryOptions', { period: month, targetId: 't' }],
  ],
  [
    'sends the limit without the options object',
    (p) => p.database.changeMoments.consume({ limit: 5 }),
    ['db:changeMoments:consume', 5],
  ],
  [
    'sends no limit if none is given',
    (p) => p.database.changeMoments.consume(),
    ['db:changeMoments:consume', undefined],
  ],
  [
    'sends the age without the options object',
    (p) => p.database.changeMoments.prune({ olderThanMinutes: 9 }),
    ['db:changeMoments:prune', 9],
  ],
  [
    'sends "unknown" if no source of the writing activity is given',
    (p) => p.sync.notifyWritingActivity(),
    ['sync:writing-activity', { source: 'unknown' }],
  ],
])('a method %s', (_case, call, expected) => {
  const { page, sent } = openPage()
  call(page)
  expect(sent).toEqual([expected])
})

test('a method that is used as an onClick handler does not send the click event', () => {
  const { page, sent } = openPage()
  const onClick: (event: object) => unknown = page.shellAPI.minimize
  onClick({ target: 'button' })
  expect(sent).toEqual([['window:minimize']])
})

test.each<[string, (() => unknown)[], boolean]>([
  ['true without any save function', [], true],
  ['true if all save functions succeed', [() => 1, async () => 2], true],
  ['false if a save function rejects', [async () => 1, () => Promise.reject(new Error('disk full'))], false],
  [
    'false if a save function throws',
    [
      () => {
        throw new Error('broken')
      },
      async () => 1,
    ],
    false,
  ],
])('the page responds to a request to save pending edits: %s', async (_case, saveFunctions, saved) => {
  const { page, sent, notify } = openPage()
  for (const save of saveFunctions) page.shellAPI.onSavePendingEdits(save)
  notify('app:save-pending-edits', 'request-1')
  await vi.waitFor(() => expect(sent).toEqual([['app:pending-edits-saved', 'request-1', saved]]))
})

test('the response waits for the slowest save function, and removed ones are not called', async () => {
  const { page, sent, notify } = openPage()
  const removed = vi.fn()
  let finish = () => {}
  page.shellAPI.onSavePendingEdits(
    () =>
      new Promise<void>((resolve) => {
        finish = resolve
      }),
  )
  page.shellAPI.onSavePendingEdits(removed)()
  notify('app:save-pending-edits', 'request-1')
  await new Promise((resolve) => setTimeout(resolve, 5))
  expect(sent).toEqual([])
  finish()
  await vi.waitFor(() => expect(sent).toHaveLength(1))
  expect(removed).not.toHaveBeenCalled()
})

test('a request for a new token is ignored if it has no valid request id', () => {
  const { page, notify } = openPage()
  const onRefresh = vi.fn()
  page.session.onRefreshRequested(onRefresh)
  for (const payload of [undefined, null, {}, { requestId: 7 }]) notify('session:request-refresh', payload)
  notify('session:request-refresh', { requestId: 'r' })
  expect(onRefresh.mock.calls).toEqual([[{ requestId: 'r' }]])
})

test('all listeners of a reflection get its turn updates, even if one of them throws', () => {
  const { page, notify } = openPage()
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const update = (reflectionId: string) => notify('chat:turn:update', { reflectionId } as ReflectionTurnSnapshot)
  const listener = vi.fn()
  const failure = new Error('faulty')
  page.reflect.onTurnUpdate('mine', () => {
    throw failure
  })
  const stop = page.reflect.onTurnUpdate('mine', listener)
  page.reflect.onTurnUpdate('mine', listener)
  update('other')
  update('mine')
  expect(listener).toHaveBeenCalledTimes(2)
  expect(logged).toHaveBeenCalledExactlyOnceWith('[reflect] onTurnUpdate handler threw', failure)
  stop()
  update('mine')
  expect(listener).toHaveBeenCalledTimes(3)
  logged.mockRestore()
})

test("the local backend's key is published only in development", () => {
  const release = openPage({ platform: 'linux', isDev: false, localSupabasePublishableKey: 'local' })
  expect(release.page.localSupabasePublishableKey).toBeNull()
  expect(openPage().page.localSupabasePublishableKey).toBe('local')
})
