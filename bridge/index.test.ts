import { expect, test, vi } from 'vitest'
import type { BridgeGlobals } from '#shared/bridge/apis.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { publishBridge } from './index.ts'

/** The page with its bridge, and the main process's end of the line. */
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
    'wraps a persona id',
    (p) => p.database.reflectionPersonas.delete('p'),
    ['db:reflectionPersonas:delete', { id: 'p' }],
  ],
  [
    'wraps two days',
    (p) => p.database.chats.listJournal('a', 'b'),
    ['db:chats:listJournal', { fromDate: 'a', toDate: 'b' }],
  ],
  [
    'wraps a reflection id',
    (p) => p.shellAPI.showReflectionContextMenu('r'),
    ['reflection:show-context-menu', { reflectionId: 'r' }],
  ],
  [
    'wraps a gallery target',
    (p) => p.synthesis.getGalleryOptions(month, 't'),
    ['synthesis:getGalleryOptions', { period: month, targetId: 't' }],
  ],
  [
    'takes the limit out of its options',
    (p) => p.database.changeMoments.consume({ limit: 5 }),
    ['db:changeMoments:consume', 5],
  ],
  ['asks for no limit of its own', (p) => p.database.changeMoments.consume(), ['db:changeMoments:consume', undefined]],
  [
    'takes the age out of its options',
    (p) => p.database.changeMoments.prune({ olderThanMinutes: 9 }),
    ['db:changeMoments:prune', 9],
  ],
  [
    'names an unknown source of writing',
    (p) => p.sync.notifyWritingActivity(),
    ['sync:writing-activity', { source: 'unknown' }],
  ],
])('a method %s', (_case, call, expected) => {
  const { page, sent } = openPage()
  call(page)
  expect(sent).toEqual([expected])
})

test('a method given to a button does not send the click along', () => {
  const { page, sent } = openPage()
  const onClick: (event: object) => unknown = page.shellAPI.minimize
  onClick({ target: 'button' })
  expect(sent).toEqual([['window:minimize']])
})

test.each<[string, (() => unknown)[], boolean]>([
  ['nobody has anything to save', [], true],
  ['everyone saved', [() => 1, async () => 2], true],
  ['one save is refused', [async () => 1, () => Promise.reject(new Error('disk full'))], false],
  [
    'one saver throws',
    [
      () => {
        throw new Error('broken')
      },
      async () => 1,
    ],
    false,
  ],
])('pending edits: %s', async (_case, savers, saved) => {
  const { page, sent, notify } = openPage()
  for (const save of savers) page.shellAPI.onSavePendingEdits(save)
  notify('app:save-pending-edits', 'request-1')
  await vi.waitFor(() => expect(sent).toEqual([['app:pending-edits-saved', 'request-1', saved]]))
})

test('pending edits: the answer waits for the slowest saver, and a removed one is not asked', async () => {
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

test('a token refresh is heard only with the id that its answer needs', () => {
  const { page, notify } = openPage()
  const refresh = vi.fn()
  page.session.onRefreshRequested(refresh)
  for (const payload of [undefined, null, {}, { requestId: 7 }]) notify('session:request-refresh', payload)
  notify('session:request-refresh', { requestId: 'r' })
  expect(refresh.mock.calls).toEqual([[{ requestId: 'r' }]])
})

test('turn updates reach those who follow the reflection, whatever a faulty listener does', () => {
  const { page, notify } = openPage()
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const update = (reflectionId: string) => notify('chat:turn:update', { reflectionId } as ReflectionTurnSnapshot)
  const heard = vi.fn()
  const failure = new Error('faulty')
  page.reflect.onTurnUpdate('mine', () => {
    throw failure
  })
  const stop = page.reflect.onTurnUpdate('mine', heard)
  page.reflect.onTurnUpdate('mine', heard)
  update('other')
  update('mine')
  expect(heard).toHaveBeenCalledTimes(2)
  expect(logged).toHaveBeenCalledExactlyOnceWith('[reflect] onTurnUpdate handler threw', failure)
  stop()
  update('mine')
  expect(heard).toHaveBeenCalledTimes(3)
  logged.mockRestore()
})

test('the local key is known to development only', () => {
  const release = openPage({ platform: 'linux', isDev: false, localSupabasePublishableKey: 'local' })
  expect(release.page.localSupabasePublishableKey).toBeNull()
  expect(openPage().page.localSupabasePublishableKey).toBe('local')
})
