import type { ReflectionContextMenuChoice } from '#shared/bridge/shell.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { getPinnedStatus } from '../db-ops/pinned.ts'
import { desktop } from '../desktop.ts'
import { notifyWindow } from '../ipc/notices.ts'
import { parseIpcPayload } from '../ipc/payload.ts'
import { reflectionContextMenuSchema } from './shell-schemas.ts'

/**
 * Shows a reflection's context menu, without waiting for the user's choice. The page gets the choice in a notice, and
 * carries it out with requests of its own.
 */
export function showReflectionContextMenu(window: ShellWindow, payload: unknown): void {
  const { reflectionId } = parseIpcPayload('reflection:show-context-menu', reflectionContextMenuSchema, payload)
  const { pinnedId } = getPinnedStatus({ type: 'reflection', id: reflectionId })
  const choices: ReflectionContextMenuChoice[] = [
    pinnedId ? { action: 'unpin', reflectionId, pinnedId } : { action: 'pin', reflectionId },
    { action: 'rename', reflectionId },
    { action: 'delete', reflectionId },
  ]
  void desktop()
    .dialogs.menu(window, [pinnedId ? 'Unpin' : 'Pin', 'Rename', 'Delete'])
    .then((index) => {
      const choice = choices[index ?? -1]
      if (choice) notifyWindow(window, 'reflection:context-menu:action', choice)
    })
}
