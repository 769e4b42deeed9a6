// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createMomentThreadHref } from '#shared/moment-thread-links.ts'
import type { Moment } from '#shared/moments.ts'
import type { ResolvedRelation } from '#shared/relations.ts'
import { renderApp } from '../testing/render-app.tsx'
import { findLinkedThreads } from './moment-links.ts'

const moment = (content: string): Moment => ({
  id: 'm',
  entry_id: 'e',
  name: 'The ridge',
  summary: null,
  content,
  date: '2024-03-05',
  significance_score: null,
  emotion_tags: null,
  updated_at: '',
  deleted_at: null,
  sync_status: 'synced',
})

const relation = (thread_id: string, thread_name: string | null, moment_id = 'm'): ResolvedRelation => ({
  id: thread_id,
  moment_id,
  moment_name: null,
  thread_id,
  thread_name,
  thread_type: null,
})

const showMoment = (content: string, ...earlierAddresses: string[]) =>
  renderApp([...earlierAddresses, '/moment/m'], {
    'db:moments:getById': () => moment(content),
    'db:relations:getByEntryIdResolved': () => [relation('a', 'Ana'), relation('w', null), relation('o', 'Other', 'n')],
    'db:moments:delete': () => ({ relationsDeleted: 0, threadsDeleted: 0 }),
  })

test('contains only links to web pages and to threads that the moment belongs to', async () => {
  const link = (text: string, ...threadIds: string[]) => `[${text}](${createMomentThreadHref(threadIds)})`
  const { findByName: find, getUrl: address } = showMoment(
    [
      `${link('She', 'a')} and ${link('we', 'w', 'a', 'o')}, not ${link('they', 'o')}.`,
      '[A map](https://example.org/), [a script](javascript:alert), ![Sunset](https://example.org/a.png) ![](b.png)',
      '<b>bold</b><script>alert(1)</script>',
    ].join('\n\n'),
  )
  await find('She: open thread Ana')
  const groupLink = await find('we: choose related thread from Untitled thread, Ana')
  const momentText = groupLink.closest('section') as HTMLElement
  expect([...momentText.querySelectorAll('a')].map((a) => a.href)).toEqual(['https://example.org/'])
  expect(momentText.querySelector('img, script, b')).toBeNull()
  expect(momentText.textContent).toContain('She and we, not they.')
  expect(momentText.textContent).toContain('a script, Sunset')
  expect(document.body.textContent).toContain('March 5, 2024')

  groupLink.click()
  ;(await find('Untitled thread')).click()
  await vi.waitFor(() => expect(address()).toBe('/thread/w'))
})

test('shows an image that was linked to the moment while its page was closed', async () => {
  const { findByName: find, bridge, router } = showMoment('The lake was still.')
  await vi.waitFor(() => expect(bridge.callsOf('attachments:getForMoment')).toHaveLength(1))
  await router.navigate({ to: '/threads' })
  await find('Start writing')

  // Linking an image to a moment doesn't change the moment, so the page isn't notified.
  bridge.answer({
    'attachments:getForMoment': () => [{ id: 'p', name: 'lake.jpg', mimeType: 'image/jpeg', width: 4, height: 3 }],
    'attachments:readImage': () => ({ status: 'available', bytes: new Uint8Array([1]), mimeType: 'image/jpeg' }),
  })
  await router.navigate({ to: '/moment/$momentId', params: { momentId: 'm' } })
  await vi.waitFor(() => expect(document.querySelector('img[alt="lake.jpg"]')).not.toBeNull())
})

test('sorts the threads by name, ignores capitals, and lists each thread once', () => {
  const relations = [relation('2', 'ben'), relation('1', 'Ana'), relation('3', null), relation('2', 'older name')]
  expect(findLinkedThreads('m', relations).map(({ name }) => name)).toEqual([null, 'Ana', 'ben'])
})
