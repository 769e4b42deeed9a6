/**
 * Describes the menu bar for macOS. Nothing shows it yet, because our desktop layer can't create a menu bar. Other
 * systems don't need one.
 */

import { isDev, WEBSITE_URL } from '#config/environment.ts'
import { openExternal } from '#shell/external.ts'
import { desktop } from '../desktop.ts'
import { notifyWindow } from '../ipc/notices.ts'
import { isOptionalUpdateReady, onAppUpdateReadyChanged, requestUpdateInstallation } from '../updater/app-update.ts'
import { createWindow } from '../window/main-window.ts'

/** An item with `standard` gets its label, its shortcut and its action from macOS. */
export type MenuItem = { standard: string } | 'separator' | OwnItem

export interface OwnItem {
  label: string
  accelerator?: string
  isVisible?: () => boolean
  onVisibilityChange?: (listener: (isVisible: boolean) => void) => void
  choose: () => void
}

export interface Menu {
  label: string
  items: MenuItem[]
}

const standardItems = (...names: string[]): MenuItem[] => names.map((name) => ({ standard: name }))

export function getMacMenuTemplate({ development = isDev } = {}): Menu[] {
  const developerItems: MenuItem[] = [...standardItems('reload', 'forceReload', 'toggleDevTools'), 'separator']
  return [
    {
      label: 'Orvale',
      items: [
        ...standardItems('about'),
        {
          label: 'Restart to update',
          isVisible: isOptionalUpdateReady,
          onVisibilityChange: onAppUpdateReadyChanged,
          choose: requestUpdateInstallation,
        },
        'separator',
        { label: 'Settings...', accelerator: 'Cmd+,', choose: () => void openSettings() },
        'separator',
        ...standardItems('services'),
        'separator',
        ...standardItems('hide', 'hideOthers', 'unhide'),
        'separator',
        ...standardItems('quit'),
      ],
    },
    { label: 'File', items: standardItems('close') },
    {
      label: 'Edit',
      items: [
        ...standardItems('undo', 'redo'),
        'separator',
        ...standardItems('cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'),
      ],
    },
    {
      label: 'View',
      items: [
        ...(development ? developerItems : []),
        ...standardItems('resetZoom', 'zoomIn', 'zoomOut'),
        'separator',
        ...standardItems('togglefullscreen'),
      ],
    },
    { label: 'Window', items: [...standardItems('minimize', 'zoom'), 'separator', ...standardItems('front')] },
    {
      label: 'Help',
      items: [{ label: 'Orvale Website', choose: () => void openExternal(WEBSITE_URL).catch(() => {}) }],
    },
  ]
}

async function openSettings(): Promise<void> {
  const window = desktop().focusedWindow ?? (await createWindow())
  if (!window) return
  const notifyPage = () => notifyWindow(window, 'menu:open-settings')
  const isPageLoaded = window.url !== '' && !window.isLoading
  if (isPageLoaded) return notifyPage()
  const onPageLoaded = () => {
    window.off('loaded', onPageLoaded)
    notifyPage()
  }
  window.on('loaded', onPageLoaded)
}
