// @vitest-environment happy-dom
import { flushSync } from 'react-dom'
import { expect, test, vi } from 'vitest'
import { runHook } from '../testing/run-hook.tsx'
import { useEntryChatTabs } from './use-entry-chat-tabs.ts'

type Tabs = ReturnType<typeof useEntryChatTabs>

/** The tabs after each step, the active one in capitals. */
async function afterSteps(
  chatIds: string[] | undefined,
  unsent: Map<string, string>,
  ...steps: ((tabs: Tabs) => unknown)[]
) {
  const screen = runHook(() => useEntryChatTabs({ chatIds, unsent, isLoading: false }))
  await vi.waitFor(() => expect(screen.result?.isReady).toBe(true))
  for (const step of steps) flushSync(() => step(screen.result))
  return screen.result.ids.map((id) => (id === screen.result.active ? id.toUpperCase() : id)).join(' ')
}

test.each<[string, string[] | undefined, ((tabs: Tabs) => unknown)[], string]>([
  ['a day without chats begins with a draft', [], [], 'DRAFT-0'],
  ['others with the newest chat', ['b', 'a'], [], 'B a'],
  ['the next tab takes the place of a closed one', ['c', 'b', 'a'], [(t) => t.select('b'), (t) => t.close('b')], 'c A'],
  ['the last one takes that of the last', ['b', 'a'], [(t) => t.select('a'), (t) => t.close('a')], 'B'],
  ['closing another changes nothing', ['b', 'a'], [(t) => t.close('a')], 'B'],
  ['none may be left', [], [(t) => t.close('draft-0')], ''],
  ['a draft becomes its chat in place', undefined, [(t) => t.add(), (t) => t.replace('draft-0', 'x')], 'x DRAFT-1'],
])('%s', async (_case, chatIds, steps, tabs) => {
  expect(await afterSteps(chatIds, new Map(), ...steps)).toBe(tabs)
})

test('what was written in a draft comes back with the day, and before a new draft when its tab was closed', async () => {
  const unsent = new Map([['draft-1', 'How was it?']])
  expect(await afterSteps(['b', 'a'], unsent)).toBe('b a DRAFT-1')
  const steps = [(t: Tabs) => t.close('draft-1'), (t: Tabs) => t.add(), (t: Tabs) => t.add()]
  expect(await afterSteps(['b', 'a'], unsent, ...steps)).toBe('b a draft-1 DRAFT-2')
})
