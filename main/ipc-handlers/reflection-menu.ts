import type { ReflectionContextMenuChoice } from '#shared/bridge/shell.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { getPinnedStatus } from '../db-ops/pinned.ts'
import { desktop } from '../desktop.ts'
import { notifyWindow } from '../ipc/notices.ts'
import { parseIpcPayload } from '../ipc/payload.ts'
import { reflectionContextMenuSchema } from './shell-schemas.ts'

/**
 * Shows a reflection's context menu and returns at once. When the user has chosen an action, the page gets a notice,
 * and then sends the request for this action.
 */
export function showReflectionContextMenu(window: ShellWindow, payload: unknown): void {
  const { reflectionId } = parseIpcPayload('reflection:show-context-menu', reflectionContextMenuSchema, payload)
  const { pinnedId } = getPinnedStatus({ type: 'reflection', id: reflectionId })
  const items: { label: string; choice: ReflectionContextMenuChoice }[] = [
    pinnedId
      ? { label: 'Unpin', choice: { action: 'unpin', reflectionId, pinnedId } }
      : { label: 'Pin', choice: { action: 'pin', reflectionId } },
    { label: 'Rename', choice: { action: 'rename', reflectionId } },
    { label: 'Delete', choice: { action: 'delete', reflectionId } },
  ]
  const labels = items.map(({ label }) => label)
  void desktop()
    .dialogs.menu(window, labels)
    .then((chosenIndex) => {
      const chosenItem = chosenIndex === null ? undefined : items[chosenIndex]
      if (chosenItem) notifyWindow(window, 'reflection:context-menu:action', chosenItem.choice)
    })
}
