// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { MomentRow } from '#db/records/memory.ts'
import type { ChatMessageRecord, ChatRecord } from '#shared/chats.ts'
import { openWindow } from '../testing/open-window.tsx'
import './reflect-page.tsx' // on a busy machine it takes longer to load than a test waits for what is drawn

const chat = { id: 'c', name: 'The lake', model: 'kimi-k3-1-pro', journal_memory_enabled: true } as ChatRecord
const says = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text))

test('a reflection that sync has just brought is not taken for a deleted one', async () => {
  const found = [null, chat]
  const { address } = openWindow(['/reflect?id=c'], { 'db:chats:getById': () => found.shift() ?? chat })
  await says('The lake')
  expect(address()).toBe('/reflect?id=c')
})

test('a deleted one leaves the address, and nothing to go back to', async () => {
  const { address, router } = openWindow(['/home', '/reflect?id=c'])
  await says("What's on your mind?")
  await vi.waitFor(() => expect([address(), router.history.length]).toEqual(['/reflect', 2]))
})

test('one that can not be read is no empty one', async () => {
  const { bridge, find } = openWindow(['/reflect?id=c'], {
    'db:chats:getById': () => chat,
    'db:chatMessages:listByChatId': () => {
      throw new Error('disk')
    },
  })
  await says("Couldn't load this chat.")
  bridge.answer({ 'db:chatMessages:listByChatId': () => [] })
  ;(await find('Try again')).click()
  await vi.waitFor(() => expect(document.body.textContent).not.toContain("Couldn't load this chat."))
})

test.each([
  ['moment', { content: 'Cold.' }, '/moment/m'],
  ['day, when its moment is gone', null, '/journal?date=2026-01-02'],
])('a source leads to its %s', async (_case, found, place) => {
  const source = { key: 'S1', type: 'moment', id: 'm', label: 'The lake', date: '2026-01-02', references: [] }
  const answer = {
    id: 'a',
    chat_id: 'c',
    role: 'assistant',
    content: 'At [the lake](citation:S1).',
    updated_at: '2026',
  }
  const { address, find } = openWindow(['/reflect?id=c'], {
    'db:chats:getById': () => chat,
    'db:chatMessages:listByChatId': () => [{ ...answer, citations: JSON.stringify([source]) } as ChatMessageRecord],
    'db:moments:getById': () => found as MomentRow | null,
  })
  ;(await find('Moment: the lake')).click()
  await vi.waitFor(() => expect(address()).toBe(place))
})
