import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { ReflectionTurnManager } from '#main/chat/turn-manager.ts'
import { getDatabase } from '#main/db/connection.ts'
import { appendMessage, findLatestPromptId } from '#main/db-ops/chat-messages.ts'
import { listChats, softDeleteChat } from '#main/db-ops/chats.ts'
import { getOldestJournalReflectionDate, listJournalReflections } from '#main/db-ops/journal-reflections.ts'
import { commitRewind, stageRewind } from '#main/db-ops/reflection-rewind.ts'
import { getSessionTokenService } from '#main/session/session-tokens.ts'
import { startAiService } from './ai-service.ts'
import { type Measurement, measureAsync, median, medianTime } from './measurement.ts'

export async function measure(): Promise<Measurement[]> {
  const close = openTenYearJournal()
  const service = await startAiService()
  try {
    const [longestId, ...otherIds] = listChatIdsByLength()
    return [...measureLists(), ...measureWrites(longestId, otherIds), ...(await measureReplies(service.url, longestId))]
  } finally {
    service.stop()
    close()
  }
}

function listChatIdsByLength(): [string, ...string[]] {
  return getDatabase()
    .prepare<[], string>('select chat_id from chat_messages group by chat_id order by count(*) desc')
    .pluck()
    .all() as [string, ...string[]]
}

function measureLists(): Measurement[] {
  return [
    { what: 'list all reflections', ms: medianTime(listChats), budget: 50 },
    {
      what: 'reflections of a month',
      ms: medianTime(() => listJournalReflections('2026-05-01', '2026-05-31')),
      budget: 10,
    },
    {
      what: 'reflections of a year',
      ms: medianTime(() => listJournalReflections('2025-12-31', '2026-12-31')),
      budget: 50,
    },
    { what: 'oldest day with a reflection', ms: medianTime(getOldestJournalReflectionDate), budget: 5 },
  ]
}

function measureWrites(longestId: string, otherIds: string[]): Measurement[] {
  const addMessage = () => appendMessage({ chatId: longestId, role: 'user', content: 'What has changed since?' })
  let promptId = ''
  const prepareRewind = () => {
    promptId = findLatestPromptId(longestId) ?? ''
    stageRewind(longestId, promptId, '')
  }
  const rewind = () => commitRewind(longestId, promptId, 'What has changed?', 'kimi-k3-1-pro')
  return [
    { what: 'store a message', ms: medianTime(addMessage), budget: 5 },
    { what: 'replace the last question', ms: medianTime(rewind, { before: prepareRewind }), budget: 5 },
    { what: 'delete a reflection', ms: medianTime(() => softDeleteChat(otherIds.pop() as string)), budget: 5 },
  ]
}

/** Measures replies in the longest reflection. Before each reply, its older half must be summarised. */
async function measureReplies(proxyUrl: string, chatId: string): Promise<Measurement[]> {
  getSessionTokenService().setSession('any')
  const turns = new ReflectionTurnManager(proxyUrl)
  const waitForReply = async (content: string) => {
    const { id } = appendMessage({ chatId, role: 'user', content })
    const request = { streamId: id, reflectionId: chatId, triggerUserMessageId: id, model: 'kimi-k3-1-pro' } as const
    turns.startTurn(request)
    while (turns.isAnswering(chatId)) await new Promise((resolve) => setTimeout(resolve, 1))
    const turn = turns.getTurn(chatId)
    if (turn?.status !== 'completed') throw new Error(`The reply ended with ${turn?.error?.message}`)
  }
  const blockedTimes: number[] = []
  for (let run = 0; run < 7; run++) {
    getDatabase().prepare('update chats set summary = null where id = ?').run(chatId)
    blockedTimes.push((await measureAsync(() => waitForReply('When was I last in the garden?'))).blockedMs)
  }
  return [{ what: 'longest block of the main process by a reply', ms: median(blockedTimes), budget: 50 }]
}
