import { expect, test, vi } from 'vitest'
import { getMacMenuTemplate, type Menu } from './application-menu.ts'

const sentChannels = vi.hoisted(() => [] as string[])
vi.mock('../desktop.ts', () => ({
  desktop: () => ({
    focusedWindow: {
      isDestroyed: false,
      isLoading: false,
      url: 'page',
      send: (channel: string) => sentChannels.push(channel),
    },
  }),
}))

const getItemNames = (menus: Menu[], menu: string) =>
  menus
    .find(({ label }) => label === menu)
    ?.items.map((item) => (item === 'separator' ? '-' : 'standard' in item ? item.standard : item.label))

test('the menu of a release has no developer tools, and its settings item notifies the page', () => {
  const release = getMacMenuTemplate({ development: false })
  expect(release.map(({ label }) => label)).toEqual(['Orvale', 'File', 'Edit', 'View', 'Window', 'Help'])
  expect(getItemNames(release, 'View')).toEqual(['resetZoom', 'zoomIn', 'zoomOut', '-', 'togglefullscreen'])
  expect(getItemNames(getMacMenuTemplate({ development: true }), 'View')).toContain('toggleDevTools')

  const ownItems = release.flatMap(({ items }) => items).filter((item) => typeof item === 'object' && 'choose' in item)
  expect(ownItems.find(({ label }) => label === 'Restart to update')?.isVisible?.()).toBe(false)
  ownItems.find(({ accelerator }) => accelerator === 'Cmd+,')?.choose()
  expect(sentChannels).toEqual(['menu:open-settings'])
})
