// @vitest-environment happy-dom
import { QueryClientProvider } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { FinishEntriesResult, StaleDraft } from '#shared/entries.ts'
import { createQueryClient } from '../data/query-client.ts'
import { addPendingEditsSaver } from '../state/pending-edits.ts'
import { type FakeBridge, installFakeBridge } from '../testing/fake-bridge.ts'
import { toast } from '../ui/toast.tsx'
import { StaleDraftsToastProvider, staleDraftsCutoff, useStaleDraftsToast } from './stale-drafts-toast.tsx'

beforeEach(() => {
  sessionStorage.clear()
  toast.dismiss()
})

const draft = (id: string): StaleDraft => ({ id, entry_date: '2026-05-04', updated_at: '', word_count: 3 })

/** Shows the number of stale drafts and reads them again on a click, as the settings do. */
function StaleDraftCount() {
  const { staleDraftCount, refreshStaleDrafts } = useStaleDraftsToast()
  return (
    <button type="button" onClick={() => void refreshStaleDrafts()}>
      {`${staleDraftCount} older drafts`}
    </button>
  )
}

/** Renders the reminder for a journal with these drafts. */
async function openJournal(...ids: string[]) {
  const bridge = installFakeBridge({ 'db:entries:getStaleDrafts': () => ids.map(draft) })
  const container = document.body.appendChild(document.createElement('div'))
  const root = createRoot(container)
  root.render(
    <QueryClientProvider client={createQueryClient()}>
      <StaleDraftsToastProvider>
        <StaleDraftCount />
      </StaleDraftsToastProvider>
    </QueryClientProvider>,
  )
  const close = () => {
    root.unmount()
    container.remove()
  }
  onTestFinished(close)
  await vi.waitFor(() => expect(bridge.callsOf('db:entries:getStaleDrafts')).toHaveLength(1))
  const text = () => container.textContent ?? ''
  const shows = (part: string) => vi.waitFor(() => expect(text()).toContain(part))
  const hides = (part: string) => vi.waitFor(() => expect(text()).not.toContain(part))
  const click = (name: string) => {
    const buttons = [...container.querySelectorAll('button')]
    buttons.find((button) => [button.textContent, button.getAttribute('aria-label')].includes(name))?.click()
  }
  return { bridge, shows, hides, click, close, text }
}

const answerFinishing = (bridge: FakeBridge, answer: FinishEntriesResult, left: string[] = []) =>
  bridge.answer({ 'db:entries:markManyFinished': () => answer, 'db:entries:getStaleDrafts': () => left.map(draft) })

test.each([
  [['a'], 'You have an unfinished entry', 'Finish', 'Marked 1 entry as finished'],
  [['a', 'b'], 'You have 2 unfinished entries', 'Finish all', 'Marked 2 entries as finished'],
])('finishes %j from the reminder', async (ids, reminder, button, result) => {
  const { bridge, shows, hides, click } = await openJournal(...ids)
  await shows(reminder)
  answerFinishing(bridge, { success: true, count: ids.length })
  click(button)
  click(button)
  await shows(result)
  await hides(reminder)
  expect(bridge.callsOf('db:entries:markManyFinished')).toEqual([[ids]])
})

test('saves the open page first, and finishes nothing if that fails', async () => {
  const { bridge, shows, hides, click } = await openJournal('a')
  const calls = () => bridge.callsOf('db:entries:markManyFinished').length
  const save = vi.fn(async () => expect(calls()).toBe(0))
  onTestFinished(addPendingEditsSaver(save))
  await shows('unfinished entry')
  answerFinishing(bridge, { success: true, count: 1 })

  let refuse: (error: Error) => void = () => {}
  save.mockReturnValueOnce(
    new Promise((_, reject) => {
      refuse = reject
    }),
  )
  click('Finish')
  await shows('Finishing…')
  refuse(new Error('The disk is full'))
  await hides('Finishing…')
  expect(calls()).toBe(0)
  click('Finish')
  await shows('Marked 1 entry')
  expect(save).toHaveBeenCalledTimes(2)
})

test('shows an error if drafts are still unfinished, but not if another device has finished them', async () => {
  const { bridge, shows, hides, click } = await openJournal('a', 'b', 'c')
  await shows('3 unfinished entries')
  answerFinishing(bridge, { success: false, count: 2, conflictIds: ['c'] }, ['c'])
  click('Finish all')
  await shows('Couldn’t finish entries. Please try again.')
  await shows('You have an unfinished entry')

  answerFinishing(bridge, { success: false, count: 0, conflictIds: ['c'] })
  click('Finish')
  await hides('unfinished entry')
})

test('shows no error if only another draft has become stale in the meantime', async () => {
  const { bridge, shows, click, text } = await openJournal('a')
  await shows('You have an unfinished entry')
  answerFinishing(bridge, { success: false, count: 0, conflictIds: ['a'] }, ['b', 'c'])
  click('Finish')
  await shows('You have 2 unfinished entries')
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(text()).not.toContain('Couldn’t finish entries')
})

test('stays hidden after it was dismissed, until the window is opened again', async () => {
  const first = await openJournal('a')
  await first.shows('unfinished entry')
  first.click('Dismiss unfinished entries reminder')
  await first.hides('unfinished entry')
  first.close()

  const second = await openJournal('a')
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(second.text()).not.toContain('unfinished entry')
  second.close()

  sessionStorage.clear()
  await (await openJournal('a')).shows('unfinished entry')
})

test('finds new drafts from the settings without opening the reminder', async () => {
  const { bridge, click, shows, text } = await openJournal()
  bridge.answer({ 'db:entries:getStaleDrafts': () => [draft('a')] })
  await shows('0 older drafts')
  click('0 older drafts')
  await shows('1 older drafts')
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(text()).not.toContain('unfinished entry')
})

test('treats a draft as stale from the next day on, twelve hours after its last change', () => {
  expect(staleDraftsCutoff(new Date(2026, 4, 5, 13))).toEqual({
    beforeEntryDate: '2026-05-05',
    updatedAtBefore: new Date(2026, 4, 5, 1).toISOString(),
  })
})
