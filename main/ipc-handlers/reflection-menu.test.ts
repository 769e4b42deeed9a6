/*
 * Opens the menu four times with a mocked dialog that answers with an index or null, then compares
 * the labels offered and the notices sent to the window.
 */
import { expect, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { showReflectionContextMenu } from './reflection-menu.ts'

/**
 * Vitest moves vi.mock above the imports, so the variable that its factory uses must be hoisted as
 * well.
 */
const menu = vi.hoisted(() => vi.fn())
vi.mock('../desktop.ts', () => ({ desktop: () => ({ dialogs: { menu } }) }))

useTestJournal()

test('the menu offers to pin or to unpin, and only a choice is sent to the page', async () => {
  const window = { isDestroyed: false, send: vi.fn() }
  const reflectionId = addRow('chats', {})
  const choose = async (index: number | null) => {
    menu.mockResolvedValueOnce(index)
    showReflectionContextMenu(window as unknown as ShellWindow, { reflectionId })
    await Promise.resolve()
    return menu.mock.lastCall?.[1]
  }
  expect(await choose(0)).toEqual(['Pin', 'Rename', 'Delete'])
  const pinnedId = addRow('pinned_items', { item_type: 'reflection', chat_id: reflectionId })
  expect(await choose(0)).toEqual(['Unpin', 'Rename', 'Delete'])
  await choose(2)
  await choose(null)
  // The notices are sent only after the dialog's promise resolves, so the test waits. Indexes 0, 0
  // and 2 give three notices; null, for a closed menu, gives none.
  await vi.waitFor(() => expect(window.send).toHaveBeenCalledTimes(3))
  expect(window.send.mock.calls.map(([, choice]) => choice)).toEqual([
    { action: 'pin', reflectionId },
    { action: 'unpin', reflectionId, pinnedId },
    { action: 'delete', reflectionId },
  ])
})
