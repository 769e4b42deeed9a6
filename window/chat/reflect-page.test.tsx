// @vitest-environment happy-dom
import { describe, expect, test, vi } from 'vitest'
import type { MomentRow } from '#db/records/memory.ts'
import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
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

describe('a first question', () => {
  const prompt = { id: 'q', chat_id: 'c', role: 'user', content: 'Why?', updated_at: '2026' } as ChatMessageRow
  const ask = async (goTo?: string) => {
    const opened = openWindow(['/reflect'], {
      'db:chats:getNewChatDraft': () => 'Why?',
      'db:chats:create': () => {
        if (goTo) opened.router.history.push(goTo)
        return { chat: chat as ChatRow, prompt }
      },
      'db:chats:getById': () => chat,
      'db:chatMessages:listByChatId': () => [prompt],
      'chat:turn:start': () => ({ success: false, error: { code: 'turn_start_failed', message: 'No active session' } }),
    })
    const send = await opened.find<HTMLButtonElement>('Send message')
    await vi.waitFor(() => expect(send.getAttribute('aria-disabled')).not.toBe('true'))
    send.click()
    return opened
  }

  test('whose answer can not begin says so beside it, and can be asked again', async () => {
    const { address, bridge, find } = await ask()
    await find('Retry')
    expect(address()).toBe('/reflect?id=c')
    expect(bridge.callsOf('db:chats:create')).toMatchObject([[{ prompt: 'Why?' }]])
  })

  test('fetches nobody back who has left', async () => {
    const { address, bridge } = await ask('/threads')
    await vi.waitFor(() => expect(bridge.callsOf('chat:turn:start')).toHaveLength(1))
    await new Promise((resolve) => setTimeout(resolve, 300))
    expect(address()).toBe('/threads')
  })
})
