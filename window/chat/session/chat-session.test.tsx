// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { type FakeAnswers, installFakeBridge } from '../../testing/fake-bridge.ts'
import { runHook } from '../../testing/run-hook.tsx'
import { usePromptWriting } from '../conversation/use-prompt-writing.ts'
import { useChatSession } from './use-chat-session.ts'

const chat = { id: 'c', name: null, model: 'kimi-k3-1-pro', journal_memory_enabled: true } as ChatRow
const row = (id: string, role: 'user' | 'assistant', content: string): ChatMessageRow => ({
  id,
  chat_id: 'c',
  role,
  message_kind: 'message',
  content,
  citations: null,
  work_log: null,
  model: null,
  updated_at: `2026-01-01T00:00:0${id}Z`,
  deleted_at: null,
  sync_status: 'dirty',
})
const turn = (change: Partial<ReflectionTurnSnapshot>) =>
  ({
    streamId: 's',
    reflectionId: 'c',
    triggerUserMessageId: '1',
    status: 'submitted',
    content: '',
    citations: [],
    ...change,
  }) as ReflectionTurnSnapshot
const answered = turn({
  status: 'completed',
  content: 'At the lake.',
  assistantMessage: {
    id: '2',
    reflectionId: 'c',
    role: 'assistant',
    content: 'At the lake.',
    citations: [],
    workLog: null,
    model: 'kimi-k3-1-pro',
    updated_at: '2026-01-01T00:00:02Z',
  },
})

async function openSession(answers: FakeAnswers = {}) {
  const stored: ChatMessageRow[] = []
  const bridge = installFakeBridge({
    'db:chats:getById': () => chat,
    'db:chatMessages:listByChatId': () => stored,
    'db:chatMessages:append': ({ content }) => {
      const message = row('1', 'user', content)
      stored.push(message)
      return message
    },
    'chat:turn:start': () => ({ success: true, turn: turn({}) }),
    ...answers,
  })
  const pictures: string[][] = []
  const screen = runHook(() => {
    const session = useChatSession('c')
    const writing = usePromptWriting('c', session)
    pictures.push(session.messages.map(({ content }) => content || '…'))
    return { ...session, writing }
  })
  await vi.waitFor(() => expect(screen.result.isLoading || screen.result.writing.isHeld).toBe(false))
  return { bridge, screen, pictures }
}

afterEach(() => localStorage.clear())

test('the answer comes whole, once, and never leaves the screen again', async () => {
  const { bridge, screen, pictures } = await openSession()
  /** How often the screen was drawn, once it comes to rest. */
  const lastDrawing = async () => {
    let drawn: number
    do {
      drawn = pictures.length
      await new Promise((resolve) => setTimeout(resolve, 50))
    } while (drawn < pictures.length)
    return drawn
  }
  expect(await screen.result.sendMessage(' Where was I? ')).toBe(true)
  await vi.waitFor(() => expect(pictures.at(-1)).toEqual(['Where was I?', '…']))

  const drawings = await lastDrawing()
  for (let tool = 0; tool < 5; tool++)
    bridge.notify('chat:turn:update', turn({ activeTools: [{ id: `${tool}`, name: 'a' }] }))
  expect(await lastDrawing()).toBeLessThanOrEqual(drawings + 1) // React may look once whether something has changed

  const before = pictures.length
  bridge.notify('chat:turn:update', turn({ status: 'streaming', content: 'At the lake.' }))
  bridge.notify('chat:turn:update', answered)
  bridge.notify('chat:turn:update', answered) // again once the reflection has a title
  await vi.waitFor(() => expect(screen.result.status).toBe('idle'))
  const since = pictures.slice(before).filter((picture) => picture[1] !== '…')
  expect(new Set(since.map(String))).toEqual(new Set(['Where was I?,At the lake.']))
})

test.each<[string, FakeAnswers, string, string | undefined]>([
  [
    'could not be stored',
    { 'db:chatMessages:append': refuse },
    "We couldn't save your message. Please try again.",
    undefined,
  ],
  [
    'could not be sent',
    { 'chat:turn:start': refuse },
    "We couldn't reach Orvale just now. Check your internet connection and try again.",
    '1',
  ],
  [
    'was too long',
    { 'chat:turn:start': () => ({ success: true, turn: failed('context_too_large') }) },
    'From the main process',
    '1',
  ],
  [
    'got no answer',
    { 'chat:turn:start': () => ({ success: true, turn: failed('stream_failed') }) },
    "Orvale couldn't respond just now. Please try again.",
    '1',
  ],
])('a prompt that %s says so', async (_case, answers, message, userMessageId) => {
  const { screen } = await openSession(answers)
  expect(await screen.result.sendMessage('Where was I?')).toBe(userMessageId !== undefined)
  await vi.waitFor(() => expect(screen.result.error).toEqual({ message, userMessageId }))
  expect(screen.result.status).toBe('idle')
  // What was not stored is still in the composer. Asked again, the question before it would be answered once more.
  expect(screen.result.retry !== undefined).toBe(userMessageId !== undefined)
})

function refuse(): never {
  throw new Error('connection lost')
}

const failed = (code: 'context_too_large' | 'stream_failed') =>
  turn({ status: 'error', error: { kind: 'generic', code, message: 'From the main process', userMessageId: '1' } })

test('what was not sent stands there again when the reflection is opened again', async () => {
  let unsent = 'Half a thought'
  let answerRead = () => {}
  const { screen } = await openSession({
    'db:chatMessages:getUnsent': () =>
      new Promise((resolve) => {
        answerRead = () => resolve(unsent)
      }),
    'db:chatMessages:saveUnsent': (_chat, text) => {
      unsent = text
    },
  })
  screen.result.writing.change('about the lake') // typed at once
  expect(unsent).toBe('Half a thought')
  answerRead()
  await vi.waitFor(() => expect(unsent).toBe('Half a thought about the lake'))
  expect(screen.result.writing.value).toBe(unsent)
  expect(await screen.result.writing.submit(unsent)).toBe(true)
  await vi.waitFor(() => expect(unsent).toBe(''))
})

test('a prompt is written anew, and what stood in the composer comes back', async () => {
  const rewound = {
    messageId: '1',
    originalContent: 'Where was I?',
    messageKind: 'message' as const,
    draft: 'Where was I?',
    previousDraft: 'Half a thought',
    entryDate: null,
    hiddenMessageIds: ['1'],
  }
  const { bridge, screen } = await openSession({
    'db:chatMessages:stageRewind': () => rewound,
    'db:chatMessages:updateRewindDraft': () => {},
    'db:chatMessages:commitRewind': (_chat, _message, draft) => row('3', 'user', draft),
  })
  const writing = () => screen.result.writing
  await screen.result.sendMessage('Where was I?')
  bridge.notify('chat:turn:update', answered)
  await vi.waitFor(() => expect(screen.result.status).toBe('idle'))
  writing().change('Half a thought')
  await vi.waitFor(() => expect(writing().value).toBe('Half a thought'))
  await writing().takeBack('1')
  expect(bridge.callsOf('db:chatMessages:stageRewind')).toEqual([['c', '1', 'Half a thought']])

  for (const text of ['Where', 'Where were', 'Where were we?']) writing().change(text)
  await vi.waitFor(() => expect(writing().value).toBe('Where were we?'))
  expect(await writing().submit('Where were we?')).toBe(true)
  writing().change('about the lake') // typed while it was being sent
  const written = bridge.calls.map(([channel, ...args]) => `${channel.split(':')[2]} ${args[2]}`)
  expect(written.filter((call) => /RewindDraft|commitRewind/.test(call))).toEqual([
    'updateRewindDraft Where',
    'updateRewindDraft Where were',
    'updateRewindDraft Where were we?',
    'commitRewind Where were we?',
  ])
  await vi.waitFor(() => expect(writing().value).toBe('Half a thought about the lake'))
})

test('what is written in a dialog over the same reflection stands there when the dialog is closed', async () => {
  let kept = ''
  const { screen } = await openSession({
    'db:chatMessages:getUnsent': () => kept,
    'db:chatMessages:saveUnsent': (_id, text) => {
      kept = text
    },
  })
  const dialog = runHook(() => usePromptWriting('c', useChatSession('c')))
  await vi.waitFor(() => expect(dialog.result.isHeld).toBe(false))
  dialog.result.change('Half a thought')
  await vi.waitFor(() => expect(kept).toBe('Half a thought'))
  dialog.close()
  await vi.waitFor(() => expect(screen.result.writing.value).toBe('Half a thought'))
})

test('a reflection that is read once more stays on the screen meanwhile', async () => {
  const { bridge, screen } = await openSession()
  await vi.waitFor(() => expect(screen.result.isReading).toBe(false))
  bridge.answer({ 'db:chatMessages:listByChatId': () => new Promise(() => {}) })
  void screen.cache.invalidateQueries({ queryKey: queryKeys.reflections.messagesRoot() })
  await vi.waitFor(() => expect(screen.cache.isFetching()).toBe(1))
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(screen.result.isReading).toBe(false)
})
