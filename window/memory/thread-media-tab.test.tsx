// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { DatedAttachmentImageItem } from '#shared/attachments.ts'
import { renderApp } from '../testing/render-app.tsx'

const image = (id: string, date: string): DatedAttachmentImageItem => ({
  id,
  date,
  name: `${id}.jpg`,
  mimeType: 'image/jpeg',
  width: 4,
  height: 3,
})

/**
 * Makes Persian the user's language. Its own calendar calls March 2024 "Esfand 1402", but the journal must not use
 * that.
 */
vi.hoisted(() => {
  Intl.DateTimeFormat = new Proxy(Intl.DateTimeFormat, {
    construct: (Format, [language = 'fa-IR', options]) => new Format(language, options),
  })
})

test('groups images by month, newest first, with month names in the language of the user', async () => {
  const { findByName: find } = renderApp(['/thread/t'], {
    'db:threads:getDetailById': () => ({
      id: 't',
      name: 'The lake',
      type: 'INTEREST',
      summary: null,
      description: null,
      keyMoments: [],
      firstMomentDate: '2024-03-31',
      lastMomentDate: '2024-04-01',
      updated_at: '',
    }),
    'attachments:getForThread': () => [image('a', '2024-03-31'), image('b', '2024-04-01')],
  })
  ;(await find('Media')).click()
  await find('Open a.jpg')
  const months = [...document.querySelectorAll('h2')].map((month) => month.textContent)
  expect(months).toEqual(['آوریل ۲۰۲۴', 'مارس ۲۰۲۴'])
})
