// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { type FakeAnswers, installFakeBridge } from '../../testing/fake-bridge.ts'
import { renderHook } from '../../testing/render-hook.tsx'
import { useConversationComposer } from '../conversation/use-conversation-composer.ts'
import { useChatSession } from './use-chat-session.ts'

const chat = { id: 'c', name: null, model: 'kimi-k3-1-pro', journal_memory_enabled: true } as ChatRow
/**
 * The id becomes the last digit of the seconds, so it must be a single digit: '3' gives 00:00:03,
 * and a higher id means a later message.
 */
const messageRow = (id: string, role: 'user' | 'assistant', content: string): ChatMessageRow => ({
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
/**
 * The prompt id '1' matches the row that the fake `append` returns. All snapshots share the stream
 * id 's', so the session treats them as states of one reply.
 */
const turnSnapshot = (fields: Partial<ReflectionTurnSnapshot>) =>
  ({
    streamId: 's',
    reflectionId: 'c',
    triggerUserMessageId: '1',
    status: 'submitted',
    content: '',
    citations: [],
    ...fields,
  }) as ReflectionTurnSnapshot
/**
 * Its prompt is '1', so when that is the last cached message, the reply is added to the cache
 * directly. `storedRows` doesn't get it, so loading the list again would return the prompt alone.
 */
const completedTurn = turnSnapshot({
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

/** Runs the hooks of an open reflection. `renderedTexts` gets the texts of all messages with each render. */
async function openSession(answers: FakeAnswers = {}) {
  const storedRows: ChatMessageRow[] = []
  const bridge = installFakeBridge({
    'db:chats:getById': () => chat,
    'db:chatMessages:listByChatId': () => storedRows,
    'db:chatMessages:append': ({ content }) => {
      // Each stored prompt gets the id '1', so a session can send only one prompt this way without
      // duplicate ids.
      const prompt = messageRow('1', 'user', content)
      storedRows.push(prompt)
      return prompt
    },
    'chat:turn:start': () => ({ success: true, turn: turnSnapshot({}) }),
    ...answers,
  })
  // A pending reply has empty content and is recorded as '…', which tells it apart from a reply
  // that is absent.
  const renderedTexts: string[][] = []
  const screen = renderHook(() => {
    const session = useChatSession('c')
    const composer = useConversationComposer('c', session)
    renderedTexts.push(session.messages.map(({ content }) => content || '…'))
    return { ...session, composer }
  })
  // Both flags must be false. The composer has to become editable even while its unsent text is
  // still loading, because a later test holds that request open.
  await vi.waitFor(() => expect(screen.result.isLoading || screen.result.composer.isReadOnly).toBe(false))
  return { bridge, screen, renderedTexts }
}

afterEach(() => localStorage.clear())

test('shows a reply only when it is complete, never twice, and never removes it again', async () => {
  const { bridge, screen, renderedTexts } = await openSession()
  /** Waits until nothing is rendered any more. Returns the number of renders so far. */
  const countRenders = async () => {
    // Declared outside the loop because the `while` condition can't see variables of the loop
    // body. The loop ends once 50 ms pass without a render.
    let renderCount: number
    do {
      renderCount = renderedTexts.length
      await new Promise((resolve) => setTimeout(resolve, 50))
    } while (renderCount < renderedTexts.length)
    return renderCount
  }
  // The spaces around the text check that the prompt is trimmed before it is stored and shown.
  expect(await screen.result.sendMessage(' Where was I? ')).toBe(true)
  await vi.waitFor(() => expect(renderedTexts.at(-1)).toEqual(['Where was I?', '…']))

  const renderCount = await countRenders()
  // These snapshots differ only in `activeTools`. Status and content stay 'submitted' and '', so
  // `setReply` returns early.
  for (let tool = 0; tool < 5; tool++)
    bridge.notify('chat:turn:update', turnSnapshot({ activeTools: [{ id: `${tool}`, name: 'a' }] }))
  // React may render once to find out that nothing has changed.
  expect(await countRenders()).toBeLessThanOrEqual(renderCount + 1)

  const countBeforeReply = renderedTexts.length
  bridge.notify('chat:turn:update', turnSnapshot({ status: 'streaming', content: 'At the lake.' }))
  // The first of these ends stream 's' and caches the reply. The second has the same stream id, so
  // `showEndedReply` ignores it.
  bridge.notify('chat:turn:update', completedTurn)
  bridge.notify('chat:turn:update', completedTurn) // sent again when the reflection has got a title
  await vi.waitFor(() => expect(screen.result.status).toBe('idle'))
  // A render without any reply stays in this list, because `texts[1]` is then undefined and not
  // '…'. A reply that disappears therefore fails the check below.
  const textsWithReply = renderedTexts.slice(countBeforeReply).filter((texts) => texts[1] !== '…')
  // A Set compares arrays by identity, so each one is joined into a string first. A reply shown
  // twice would add a second, longer string.
  expect(new Set(textsWithReply.map(String))).toEqual(new Set(['Where was I?,At the lake.']))
})

// Each row has the case, the fake answers, the expected message and the id of the stored prompt,
// which is undefined if storing failed. The first two rows throw the same error but expect
// different texts, because a failed `append` ignores the reason.
test.each<[string, FakeAnswers, string, string | undefined]>([
  [
    'could not be stored',
    { 'db:chatMessages:append': throwConnectionError },
    "We couldn't save your message. Please try again.",
    undefined,
  ],
  [
    'could not be sent',
    { 'chat:turn:start': throwConnectionError },
    "We couldn't reach Orvale just now. Check your internet connection and try again.",
    '1',
  ],
  [
    'was too long',
    { 'chat:turn:start': () => ({ success: true, turn: failedTurn('context_too_large') }) },
    'From the main process',
    '1',
  ],
  [
    'got no reply',
    { 'chat:turn:start': () => ({ success: true, turn: failedTurn('stream_failed') }) },
    "Orvale couldn't respond just now. Please try again.",
    '1',
  ],
])('shows an error if a prompt %s', async (_case, answers, message, userMessageId) => {
  const { screen } = await openSession(answers)
  // The result only says whether the prompt was stored, so it is true even if the reply fails.
  expect(await screen.result.sendMessage('Where was I?')).toBe(userMessageId !== undefined)
  // `toEqual` ignores undefined properties, so an error without `userMessageId` matches the first
  // row.
  await vi.waitFor(() => expect(screen.result.error).toEqual({ message, userMessageId }))
  expect(screen.result.status).toBe('idle')
  // A prompt that was not stored is still in the composer. "Retry" would answer the previous prompt again.
  expect(screen.result.retryLastMessage !== undefined).toBe(userMessageId !== undefined)
})

/**
 * The return type `never` lets this function stand in for the answer of any channel.
 */
function throwConnectionError(): never {
  throw new Error('connection lost')
}

/**
 * Both codes carry the same message, which shows that only 'context_too_large' lets it through to
 * the user.
 */
const failedTurn = (code: 'context_too_large' | 'stream_failed') =>
  turnSnapshot({
    status: 'error',
    error: { kind: 'generic', code, message: 'From the main process', userMessageId: '1' },
  })

test('restores the unsent text when the reflection is opened again', async () => {
  let unsentText = 'Half a thought'
  let finishLoading = () => {}
  const { screen } = await openSession({
    'db:chatMessages:getUnsent': () =>
      new Promise((resolve) => {
        // Reads `unsentText` when it is called, not when the request began. If the composer had
        // saved too early, the overwritten text would be returned here.
        finishLoading = () => resolve(unsentText)
      }),
    'db:chatMessages:saveUnsent': (_chat, text) => {
      unsentText = text
    },
  })
  screen.result.composer.change('about the lake') // typed before the stored text has been loaded
  // Nothing may be saved before the stored text is known, or 'Half a thought' would be lost.
  expect(unsentText).toBe('Half a thought')
  finishLoading()
  await vi.waitFor(() => expect(unsentText).toBe('Half a thought about the lake'))
  expect(screen.result.composer.value).toBe(unsentText)
  expect(await screen.result.composer.submit(unsentText)).toBe(true)
  await vi.waitFor(() => expect(unsentText).toBe(''))
})

test('sends an edited prompt, and then restores the text that was in the composer before', async () => {
  const rewindState = {
    messageId: '1',
    originalContent: 'Where was I?',
    messageKind: 'message' as const,
    draft: 'Where was I?',
    previousDraft: 'Half a thought',
    entryDate: null,
    hiddenMessageIds: ['1'],
  }
  const { bridge, screen } = await openSession({
    'db:chatMessages:stageRewind': () => rewindState,
    'db:chatMessages:updateRewindDraft': () => {},
    'db:chatMessages:commitRewind': (_chat, _message, draft) => messageRow('3', 'user', draft),
  })
  // A function, because each render returns a new composer and a kept one would be out of date.
  const composer = () => screen.result.composer
  await screen.result.sendMessage('Where was I?')
  bridge.notify('chat:turn:update', completedTurn)
  // The first reply must have ended, because no other reply starts while one is being written.
  await vi.waitFor(() => expect(screen.result.status).toBe('idle'))
  composer().change('Half a thought')
  await vi.waitFor(() => expect(composer().value).toBe('Half a thought'))
  await composer().rewindTo('1')
  expect(bridge.callsOf('db:chatMessages:stageRewind')).toEqual([['c', '1', 'Half a thought']])

  for (const text of ['Where', 'Where were', 'Where were we?']) composer().change(text)
  await vi.waitFor(() => expect(composer().value).toBe('Where were we?'))
  expect(await composer().submit('Where were we?')).toBe(true)
  composer().change('about the lake') // typed while the prompt was being sent
  // Turns a call into its action and third argument, the text: 'db:chatMessages:commitRewind'
  // becomes 'commitRewind Where were we?'. The filter below drops all other channels.
  const requests = bridge.calls.map(([channel, ...args]) => `${channel.split(':')[2]} ${args[2]}`)
  // The order matters: every draft has to be saved before the commit, with none arriving after it.
  expect(requests.filter((request) => /RewindDraft|commitRewind/.test(request))).toEqual([
    'updateRewindDraft Where',
    'updateRewindDraft Where were',
    'updateRewindDraft Where were we?',
    'commitRewind Where were we?',
  ])
  // `previousDraft` comes back first, and the text typed during sending is appended to it after a
  // space.
  await vi.waitFor(() => expect(composer().value).toBe('Half a thought about the lake'))
})

test('takes over the unsent text from a dialog with the same reflection when the dialog is closed', async () => {
  let unsentText = ''
  const { screen } = await openSession({
    'db:chatMessages:getUnsent': () => unsentText,
    'db:chatMessages:saveUnsent': (_id, text) => {
      unsentText = text
    },
  })
  // A second, independent view of reflection 'c' that uses the same fake bridge as `screen`.
  const dialog = renderHook(() => useConversationComposer('c', useChatSession('c')))
  await vi.waitFor(() => expect(dialog.result.isReadOnly).toBe(false))
  dialog.result.change('Half a thought')
  // Waits for the save, so that the text is already stored when the dialog closes.
  await vi.waitFor(() => expect(unsentText).toBe('Half a thought'))
  dialog.close()
  await vi.waitFor(() => expect(screen.result.composer.value).toBe('Half a thought'))
})

test('keeps showing the reflection while its messages are loaded again', async () => {
  const { bridge, screen } = await openSession()
  await vi.waitFor(() => expect(screen.result.isLoadingHistory).toBe(false))
  // This promise never settles, so the second load stays in progress until the test ends.
  bridge.answer({ 'db:chatMessages:listByChatId': () => new Promise(() => {}) })
  void screen.cache.invalidateQueries({ queryKey: queryKeys.reflections.messagesRoot() })
  // Without this wait, the check at the end could pass before the second load has even begun.
  await vi.waitFor(() => expect(screen.cache.isFetching()).toBe(1))
  // Gives React time to render the loading state. `waitFor` can't do this, because the value is
  // already false and it would succeed at once.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(screen.result.isLoadingHistory).toBe(false)
})
