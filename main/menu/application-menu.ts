/**
 * macOS has a menu bar; elsewhere the window draws all there is. The menu is data: the desktop layer that exists can't
 * build a menu bar, and one that can takes it from here.
 */

import { isDev, WEBSITE_URL } from '#config/environment.ts'
import { openExternal } from '#shell/external.ts'
import { desktop } from '../desktop.ts'
import { notifyWindow } from '../ipc/notices.ts'
import { isOptionalUpdateReady, onAppUpdateReadyChanged, requestUpdateInstallation } from '../updater/app-update.ts'
import { createWindow } from '../window/main-window.ts'

/** The system gives a standard item its label, its keys and its action. */
export type MenuItem = { standard: string } | 'separator' | OwnItem

export interface OwnItem {
  label: string
  accelerator?: string
  isVisible?: () => boolean
  /** Tells the listener each time the item may have to appear or go. */
  onVisibilityChange?: (listener: (isVisible: boolean) => void) => void
  choose: () => void
}

export interface Menu {
  label: string
  items: MenuItem[]
}

const standard = (...names: string[]): MenuItem[] => names.map((name) => ({ standard: name }))

export function getMacMenuTemplate({ development = isDev } = {}): Menu[] {
  const developerItems: MenuItem[] = [...standard('reload', 'forceReload', 'toggleDevTools'), 'separator']
  return [
    {
      label: 'Orvale',
      items: [
        ...standard('about'),
        {
          label: 'Restart to update',
          isVisible: isOptionalUpdateReady,
          onVisibilityChange: onAppUpdateReadyChanged,
          choose: requestUpdateInstallation,
        },
        'separator',
        { label: 'Settings...', accelerator: 'Cmd+,', choose: () => void openSettings() },
        'separator',
        ...standard('services'),
        'separator',
        ...standard('hide', 'hideOthers', 'unhide'),
        'separator',
        ...standard('quit'),
      ],
    },
    { label: 'File', items: standard('close') },
    {
      label: 'Edit',
      items: [
        ...standard('undo', 'redo'),
        'separator',
        ...standard('cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'),
      ],
    },
    {
      label: 'View',
      items: [
        ...(development ? developerItems : []),
        ...standard('resetZoom', 'zoomIn', 'zoomOut'),
        'separator',
        ...standard('togglefullscreen'),
      ],
    },
    { label: 'Window', items: [...standard('minimize', 'zoom'), 'separator', ...standard('front')] },
    {
      label: 'Help',
      items: [{ label: 'Orvale Website', choose: () => void openExternal(WEBSITE_URL).catch(() => {}) }],
    },
  ]
}

/** The window opens its settings screen, as soon as its page can hear of it. */
async function openSettings(): Promise<void> {
  const window = desktop().focusedWindow ?? (await createWindow())
  if (!window) return
  const ask = () => notifyWindow(window, 'menu:open-settings')
  if (!window.isLoading && window.url) return ask()
  const askOnce = () => {
    window.off('loaded', askOnce)
    ask()
  }
  window.on('loaded', askOnce)
}
