/** Tests replies of the AI through the page's API, also when the program is killed during a reply. */

import { expect, test, vi } from 'vitest'
import type { ChatListItem, ChatMessageRecord } from '#shared/chats.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { disturbAiService, startApplicationForTests } from './application.ts'
import { openNewJournal, submitEncryptionPassword } from './new-journal.ts'

const orvale = startApplicationForTests()

/**
 * The code travels as text and runs inside an async arrow function. Braces make it a body with its
 * own return; anything else is an expression whose value is returned. Values from the test have to
 * be written into the text, which is why questions go through JSON.stringify.
 */
const runInPage = <Result>(code: string) => orvale.page.evaluate<Result>(`(async () => ${code})()`)
const LONG_TIMEOUT = { timeout: 60_000, interval: 200 }

/** Creates a reflection and starts the reply. Returns the reflection's id. */
const startReflection = (question: string) =>
  runInPage<string>(`{
    const model = 'deepseek-v4-1-flash'
    const { chat, prompt } = await database.chats.create({ model, prompt: ${JSON.stringify(question)} })
    await reflect.startTurn({ streamId: chat.id, reflectionId: chat.id, triggerUserMessageId: prompt.id, model })
    return chat.id
  }`)
const getTurn = (id: string) => runInPage<ReflectionTurnSnapshot | null>(`reflect.getTurn('${id}')`)
const getMessages = (id: string) => runInPage<ChatMessageRecord[]>(`database.chatMessages.listByChatId('${id}')`)

/**
 * Filled by the first test. The second one compares this conversation before and after the kill,
 * so it can not run alone.
 */
let lakeChatId = ''

test('a reply finds the moment of a finished day, and cites it', async () => {
  await openNewJournal(orvale.page)
  await runInPage(`{
    const content = [{ type: 'paragraph', content: [{ type: 'text', text: 'We swam in the cold lake before breakfast.', styles: {} }] }]
    const entry = await database.entries.upsert({ entry_date: '2026-12-24', content: JSON.stringify(content), updated_at: null })
    await database.entries.markFinished(entry.id, true)
  }`)
  const countMoments = () => runInPage<number>('(await database.moments.getAll()).moments.length')
  // Finishing the day returns before its moment exists. The count of exactly 1 also shows that one
  // sentence does not become two moments.
  await vi.waitFor(async () => expect(await countMoments()).toBe(1), LONG_TIMEOUT)

  lakeChatId = await startReflection('When was I last at the lake?')
  await vi.waitFor(async () => expect((await getTurn(lakeChatId))?.status).toBe('completed'), LONG_TIMEOUT)
  const { activity, citations } = (await getTurn(lakeChatId)) as ReflectionTurnSnapshot
  // An array in toMatchObject has to agree in length, so this also says that the reply used one
  // tool and no more.
  expect(activity).toMatchObject([{ type: 'tool', name: 'find_moments', status: 'completed' }])
  // The date is read from the cited moment itself, which ties the citation to the entry stored
  // above.
  expect(await runInPage(`(await database.moments.getById('${citations[0]?.id}')).date`)).toBe('2026-12-24')
})

test('if the program is killed during a reply, the prompt and all earlier messages are kept', async () => {
  const readChat = async () => (await runInPage<ChatListItem[]>('database.chats.list()'))[0]
  const namedChat = { id: lakeChatId, name: expect.stringMatching(/lake/i) }
  // Wait for the chat's name, which is stored shortly after the reply.
  await vi.waitFor(async () => expect(await readChat()).toMatchObject(namedChat), LONG_TIMEOUT)
  const chat = await readChat()
  const [question, answer] = await getMessages(lakeChatId)
  // The reply was requested through the API and its conversation was not opened in the window, so
  // it still counts as unseen.
  expect(chat?.unseen_assistant_message_id).toBe(answer?.id)

  // Slow pieces of a long text keep the reply unfinished long enough to be interrupted. Once is
  // enough, because the retry must get through to its end.
  await disturbAiService({ kind: 'reply', content: 'word '.repeat(1000), pieceMs: 20, times: 1 })
  const interruptedChatId = await startReflection('And what did I feel?')
  // Killing before this status would test a reply that had not begun to arrive.
  await vi.waitFor(async () => expect((await getTurn(interruptedChatId))?.status).toBe('streaming'), LONG_TIMEOUT)
  await orvale.kill()
  await orvale.start()
  await submitEncryptionPassword(orvale.page)
  // The database can be read only after the password is accepted and it has opened, so the checks
  // below wait for that.
  await vi.waitFor(async () => expect(await runInPage('database.isInitialized()')).toBe(true), LONG_TIMEOUT)

  expect(await getMessages(lakeChatId)).toEqual([question, answer])
  // Splits the prompt from whatever else was stored. The rest must be empty, so no piece of the
  // interrupted reply is kept as a message.
  const [keptPrompt, ...otherMessages] = await getMessages(interruptedChatId)
  expect([keptPrompt?.content, otherMessages]).toEqual(['And what did I feel?', []])
  // The kept prompt triggers the new turn, so the question is not stored a second time by the
  // test. The stream id differs from the first turn's, which was the reflection's id, and another
  // model answers.
  const retry = {
    streamId: 'again',
    reflectionId: interruptedChatId,
    triggerUserMessageId: keptPrompt?.id,
    model: 'kimi-k3-1-pro',
  }
  expect(await runInPage(`reflect.startTurn(${JSON.stringify(retry)})`)).toMatchObject({ success: true })
  // The turn is looked up by reflection, not by stream, so the same id now has to show the retry's
  // status instead of the interrupted one.
  await vi.waitFor(async () => expect((await getTurn(interruptedChatId))?.status).toBe('completed'), LONG_TIMEOUT)
})
