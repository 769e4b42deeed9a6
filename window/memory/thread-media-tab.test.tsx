// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { DatedAttachmentImageItem } from '#shared/attachments.ts'
import { openWindow } from '../testing/open-window.tsx'

const image = (id: string, date: string): DatedAttachmentImageItem => ({
  ...{ id, date, name: `${id}.jpg`, mimeType: 'image/jpeg', width: 4, height: 3 },
})

test('images stand under their months, the latest first, in the language of the user', async () => {
  vi.spyOn(Date.prototype, 'toLocaleDateString').mockImplementation(function (this: Date, _language, options) {
    return new Intl.DateTimeFormat('de', options).format(this)
  })
  const { find } = openWindow(['/thread/t'], {
    'db:threads:getDetailById': () => ({
      ...{ id: 't', name: 'The lake', type: 'INTEREST', summary: null, description: null, keyMoments: [] },
      ...{ firstMomentDate: '2024-03-31', lastMomentDate: '2024-04-01', updated_at: '' },
    }),
    'attachments:getForThread': () => [image('a', '2024-03-31'), image('b', '2024-04-01')],
  })
  ;(await find('Media')).click()
  await find('Open a.jpg')
  expect([...document.querySelectorAll('h2')].map((month) => month.textContent)).toEqual(['April 2024', 'März 2024'])
})
