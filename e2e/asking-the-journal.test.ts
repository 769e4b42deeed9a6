/** Somebody asks their own journal a question, through what the page can ask for. */

import { expect, test, vi } from 'vitest'
import type { ChatListItem, ChatMessageRecord } from '#shared/chats.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { disturbAiService, useApplication } from './application.ts'
import { openNewJournal, unlock } from './new-journal.ts'

const orvale = useApplication()

/**
 * Wraps the code in an async arrow function and sends it to the page as text, so it may use await.
 * A bare expression gives its value back by itself, while code in braces is a function body and
 * needs its own return. Result is only a type here; nothing checks it at run time.
 */
const inPage = <Result>(code: string) => orvale.page.evaluate<Result>(`(async () => ${code})()`)
const patience = { timeout: 60_000, interval: 200 }

/** Answers the id of the reflection, in which the reply is being written. */
const ask = (question: string) =>
  inPage<string>(`{
    const model = 'deepseek-v4-1-flash'
    const { chat, prompt } = await database.chats.create({ model, prompt: ${JSON.stringify(question)} })
    await reflect.startTurn({ streamId: chat.id, reflectionId: chat.id, triggerUserMessageId: prompt.id, model })
    return chat.id
  }`)
/**
 * Answers null where there is no turn, which is why the polls below read the status with a
 * question mark.
 */
const turnOf = (id: string) => inPage<ReflectionTurnSnapshot | null>(`reflect.getTurn('${id}')`)
const messagesOf = (id: string) => inPage<ChatMessageRecord[]>(`database.chatMessages.listByChatId('${id}')`)

/**
 * Set by the first test and read by the second, so both have to run, in this order, against the
 * same journal.
 */
let lake = ''

test('a finished day answers when it was, and names the moment', async () => {
  await openNewJournal(orvale.page)
  await inPage(`{
    const content = [{ type: 'paragraph', content: [{ type: 'text', text: 'We swam in the cold lake before breakfast.', styles: {} }] }]
    const entry = await database.entries.upsert({ entry_date: '2026-12-24', content: JSON.stringify(content), updated_at: null })
    await database.entries.markFinished(entry.id, true)
  }`)
  const count = () => inPage<number>('(await database.moments.getAll()).moments.length')
  // The moment turns up some time after the entry is marked finished. Asking before that would
  // leave the search nothing to find.
  await vi.waitFor(async () => expect(await count()).toBe(1), patience)

  lake = await ask('When was I last at the lake?')
  await vi.waitFor(async () => expect((await turnOf(lake))?.status).toBe('completed'), patience)
  const { activity, citations } = (await turnOf(lake)) as ReflectionTurnSnapshot
  expect(activity).toMatchObject([{ type: 'tool', name: 'find_moments', status: 'completed' }])
  // Following the cited id back to its moment and reading the date shows that the citation leads
  // to the entry written above, not merely that there is one.
  expect(await inPage(`(await database.moments.getById('${citations[0]?.id}')).date`)).toBe('2026-12-24')
})

test('the program is killed in the middle of an answer, and everything said is there', async () => {
  // Only the lake conversation exists while this is used, so the first in the list is that one.
  const readChat = async () => (await inPage<ChatListItem[]>('database.chats.list()'))[0]
  const named = { id: lake, name: expect.stringMatching(/lake/i) }
  await vi.waitFor(async () => expect(await readChat()).toMatchObject(named), patience) // a moment after the answer
  const chat = await readChat()
  const [question, answer] = await messagesOf(lake)
  expect(chat?.unseen_assistant_message_id).toBe(answer?.id)

  // A long reply sent in slow pieces leaves time to see it streaming and to kill the program
  // before its end. It is asked for once, since the retry at the end has to complete.
  await disturbAiService({ kind: 'reply', content: 'word '.repeat(1000), pieceMs: 20, times: 1 })
  const cut = await ask('And what did I feel?')
  await vi.waitFor(async () => expect((await turnOf(cut))?.status).toBe('streaming'), patience)
  await orvale.kill()
  await orvale.start()
  await unlock(orvale.page)
  await vi.waitFor(async () => expect(await inPage('database.isInitialized()')).toBe(true), patience)

  // Both records were read before the kill and are compared whole, so a changed field would fail
  // as much as a lost message.
  expect(await messagesOf(lake)).toEqual([question, answer])
  // The half-written reply must not be left as a message: the prompt is the only record of this
  // conversation.
  const [left, ...others] = await messagesOf(cut)
  expect([left?.content, others]).toEqual(['And what did I feel?', []])
  // Reuses the kept prompt instead of creating another. The first turn had the chat's id as its
  // stream id; this one has its own.
  const again = { streamId: 'again', reflectionId: cut, triggerUserMessageId: left?.id, model: 'kimi-k3-1-pro' }
  expect(await inPage(`reflect.startTurn(${JSON.stringify(again)})`)).toMatchObject({ success: true })
  await vi.waitFor(async () => expect((await turnOf(cut))?.status).toBe('completed'), patience)
})
