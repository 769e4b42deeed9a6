import { expect, test, vi } from 'vitest'
import { getMacMenuTemplate, type Menu } from './application-menu.ts'

const sent = vi.hoisted(() => [] as string[])
vi.mock('../desktop.ts', () => ({
  desktop: () => ({
    focusedWindow: { isDestroyed: false, isLoading: false, url: 'page', send: (channel: string) => sent.push(channel) },
  }),
}))

const labels = (menus: Menu[], menu: string) =>
  menus
    .find(({ label }) => label === menu)
    ?.items.map((item) => (item === 'separator' ? '-' : 'standard' in item ? item.standard : item.label))

test('a release shows no developer tools, and opens its settings in the window', () => {
  const release = getMacMenuTemplate({ development: false })
  expect(release.map(({ label }) => label)).toEqual(['Orvale', 'File', 'Edit', 'View', 'Window', 'Help'])
  expect(labels(release, 'View')).toEqual(['resetZoom', 'zoomIn', 'zoomOut', '-', 'togglefullscreen'])
  expect(labels(getMacMenuTemplate({ development: true }), 'View')).toContain('toggleDevTools')

  const own = release.flatMap(({ items }) => items).filter((item) => typeof item === 'object' && 'choose' in item)
  expect(own.find(({ label }) => label === 'Restart to update')?.isVisible?.()).toBe(false)
  own.find(({ accelerator }) => accelerator === 'Cmd+,')?.choose()
  expect(sent).toEqual(['menu:open-settings'])
})
