// @vitest-environment happy-dom
import { describe, expect, test, vi } from 'vitest'
import type { MomentRow } from '#db/records/memory.ts'
import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import type { ChatMessageRecord, ChatRecord } from '#shared/chats.ts'
import { renderApp } from '../testing/render-app.tsx'
import './reflect-page.tsx' // loaded in advance, because on a busy machine this takes longer than a test waits

const chat = { id: 'c', name: 'The lake', model: 'kimi-k3-1-pro', journal_memory_enabled: true } as ChatRecord
const waitForText = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text))

test('shows a reflection that sync has just pulled, instead of treating it as deleted', async () => {
  const storedChats = [null, chat]
  const { getUrl: address } = renderApp(['/reflect?id=c'], { 'db:chats:getById': () => storedChats.shift() ?? chat })
  await waitForText('The lake')
  expect(address()).toBe('/reflect?id=c')
})

test('replaces a deleted reflection in the history by the page for a new one', async () => {
  const { getUrl: address, router } = renderApp(['/home', '/reflect?id=c'])
  await waitForText("What's on your mind?")
  await vi.waitFor(() => expect([address(), router.history.length]).toEqual(['/reflect', 2]))
})

test('shows an error and "Try again" when the messages can not be loaded', async () => {
  const { bridge, findByName: find } = renderApp(['/reflect?id=c'], {
    'db:chats:getById': () => chat,
    'db:chatMessages:listByChatId': () => {
      throw new Error('disk')
    },
  })
  await waitForText("Couldn't load this chat.")
  bridge.answer({ 'db:chatMessages:listByChatId': () => [] })
  ;(await find('Try again')).click()
  await vi.waitFor(() => expect(document.body.textContent).not.toContain("Couldn't load this chat."))
})

test.each([
  ['moment', { content: 'Cold.' }, '/moment/m'],
  ['entry if the moment was deleted', null, '/journal?date=2026-01-02'],
])('a source opens its %s', async (_case, storedMoment, expectedAddress) => {
  const source = { key: 'S1', type: 'moment', id: 'm', label: 'The lake', date: '2026-01-02', references: [] }
  const reply = {
    id: 'a',
    chat_id: 'c',
    role: 'assistant',
    content: 'At [the lake](citation:S1).',
    updated_at: '2026',
  }
  const { getUrl: address, findByName: find } = renderApp(['/reflect?id=c'], {
    'db:chats:getById': () => chat,
    'db:chatMessages:listByChatId': () => [{ ...reply, citations: JSON.stringify([source]) } as ChatMessageRecord],
    'db:moments:getById': () => storedMoment as MomentRow | null,
  })
  ;(await find('Moment: the lake')).click()
  await vi.waitFor(() => expect(address()).toBe(expectedAddress))
})

describe('the first question of a reflection', () => {
  const prompt = { id: 'q', chat_id: 'c', role: 'user', content: 'Why?', updated_at: '2026' } as ChatMessageRow
  /** Sends the question. With `nextPage`, the user opens that page while the reflection is being created. */
  const askFirstQuestion = async (nextPage?: string) => {
    const openedWindow = renderApp(['/reflect'], {
      'db:chats:getNewChatDraft': () => 'Why?',
      'db:chats:create': () => {
        if (nextPage) openedWindow.router.history.push(nextPage)
        return { chat: chat as ChatRow, prompt }
      },
      'db:chats:getById': () => chat,
      'db:chatMessages:listByChatId': () => [prompt],
      'chat:turn:start': () => ({ success: false, error: { code: 'turn_start_failed', message: 'No active session' } }),
    })
    const sendButton = await openedWindow.findByName<HTMLButtonElement>('Send message')
    await vi.waitFor(() => expect(sendButton.getAttribute('aria-disabled')).not.toBe('true'))
    sendButton.click()
    return openedWindow
  }

  test('offers "Retry" when the reply can not be started', async () => {
    const { getUrl: address, bridge, findByName: find } = await askFirstQuestion()
    await find('Retry')
    expect(address()).toBe('/reflect?id=c')
    expect(bridge.callsOf('db:chats:create')).toMatchObject([[{ prompt: 'Why?' }]])
  })

  test('does not navigate to the new reflection if the user has opened another page', async () => {
    const { getUrl: address, bridge } = await askFirstQuestion('/threads')
    await vi.waitFor(() => expect(bridge.callsOf('chat:turn:start')).toHaveLength(1))
    await new Promise((resolve) => setTimeout(resolve, 300))
    expect(address()).toBe('/threads')
  })
})
