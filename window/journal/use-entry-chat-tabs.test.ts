// @vitest-environment happy-dom
import { flushSync } from 'react-dom'
import { expect, test, vi } from 'vitest'
import { renderHook } from '../testing/render-hook.tsx'
import { useEntryChatTabs } from './use-entry-chat-tabs.ts'

type Tabs = ReturnType<typeof useEntryChatTabs>

/** Returns the ids of the tabs after all steps, with the active one in capitals. */
async function tabsAfter(
  chatIds: string[] | undefined,
  unsent: Map<string, string>,
  ...steps: ((tabs: Tabs) => unknown)[]
) {
  const screen = renderHook(() => useEntryChatTabs({ chatIds, unsent, isLoading: false }))
  await vi.waitFor(() => expect(screen.result?.isReady).toBe(true))
  for (const step of steps) flushSync(() => step(screen.result))
  return screen.result.ids.map((id) => (id === screen.result.active ? id.toUpperCase() : id)).join(' ')
}

test.each<[string, string[] | undefined, ((tabs: Tabs) => unknown)[], string]>([
  ['starts with a draft if the day has no chats', [], [], 'DRAFT-0'],
  ['starts with the newest chat otherwise', ['b', 'a'], [], 'B a'],
  [
    'activates the next tab after closing the active one',
    ['c', 'b', 'a'],
    [(t) => t.select('b'), (t) => t.close('b')],
    'c A',
  ],
  [
    'activates the new last tab after closing the last one',
    ['b', 'a'],
    [(t) => t.select('a'), (t) => t.close('a')],
    'B',
  ],
  ['keeps the active tab after closing another one', ['b', 'a'], [(t) => t.close('a')], 'B'],
  ['can close the only tab', [], [(t) => t.close('draft-0')], ''],
  [
    'replaces a draft by its chat in the same place',
    undefined,
    [(t) => t.add(), (t) => t.replace('draft-0', 'x')],
    'x DRAFT-1',
  ],
])('%s', async (_case, chatIds, steps, tabs) => {
  expect(await tabsAfter(chatIds, new Map(), ...steps)).toBe(tabs)
})

test('opens a tab for unsent text, and reopens it before adding a new draft', async () => {
  const unsent = new Map([['draft-1', 'How was it?']])
  expect(await tabsAfter(['b', 'a'], unsent)).toBe('b a DRAFT-1')
  const steps = [(t: Tabs) => t.close('draft-1'), (t: Tabs) => t.add(), (t: Tabs) => t.add()]
  expect(await tabsAfter(['b', 'a'], unsent, ...steps)).toBe('b a draft-1 DRAFT-2')
})
