/*
 * Times the lists and writes of reflections in a ten-year journal, and how long a reply of the AI
 * blocks the process. A local AI service is started for the replies and stopped at the end. The
 * longest chat is kept apart from the others, because the writes delete chats from the rest of the
 * list, while the reply at the end still needs the longest one.
 */
import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { ReflectionTurnManager } from '#main/chat/turn-manager.ts'
import { getDatabase } from '#main/db/connection.ts'
import { appendMessage, findLatestPromptId } from '#main/db-ops/chat-messages.ts'
import { listChats, softDeleteChat } from '#main/db-ops/chats.ts'
import { getOldestJournalReflectionDate, listJournalReflections } from '#main/db-ops/journal-reflections.ts'
import { commitRewind, stageRewind } from '#main/db-ops/reflection-rewind.ts'
import { getSessionTokenService } from '#main/session/session-tokens.ts'
import { startAiService } from './ai-service.ts'
import { type Measurement, measureAsync, medianTime } from './measurement.ts'

export async function measureReflections(): Promise<Measurement[]> {
  const close = openTenYearJournal()
  const service = await startAiService()
  try {
    const [longestId, ...otherIds] = listChatIdsByLength()
    return [
      ...measureLists(),
      ...measureWrites(longestId, otherIds),
      await measureLongestBlockByReply(service.url, longestId),
    ]
  } finally {
    service.stop()
    close()
  }
}

function listChatIdsByLength(): [string, ...string[]] {
  const ids = getDatabase()
    .prepare<[], string>('select chat_id from chat_messages group by chat_id order by count(*) desc')
    .pluck()
    .all()
  return ids as [string, ...string[]]
}

function measureLists(): Measurement[] {
  const listMonth = () => listJournalReflections('2026-05-01', '2026-05-31')
  const listYear = () => listJournalReflections('2025-12-31', '2026-12-31')
  return [
    { what: 'list all reflections', ms: medianTime(listChats), budget: 50 },
    { what: 'reflections of a month', ms: medianTime(listMonth), budget: 10 },
    { what: 'reflections of a year', ms: medianTime(listYear), budget: 50 },
    { what: 'oldest day with a reflection', ms: medianTime(getOldestJournalReflectionDate), budget: 5 },
  ]
}

/**
 * `otherIds` is ordered from long to short, so `pop` deletes the shortest chats first. The 15 runs
 * need as many ids.
 */
function measureWrites(longestId: string, otherIds: string[]): Measurement[] {
  const addMessage = () => appendMessage({ chatId: longestId, role: 'user', content: 'What has changed since?' })
  let promptId = ''
  // A rewind has to be staged before it can be committed. This runs uncounted before each run and
  // leaves the prompt's id in `promptId` for `rewind`, so only the commit is timed.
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

/**
 * Measures for how long a reply in the longest conversation with the AI blocks the main process. The program has to
 * summarise the older messages before each reply.
 */
async function measureLongestBlockByReply(proxyUrl: string, chatId: string): Promise<Measurement> {
  getSessionTokenService().setSession('any')
  const turns = new ReflectionTurnManager(proxyUrl)
  const getReply = async () => {
    const { id } = appendMessage({ chatId, role: 'user', content: 'When was I last in the garden?' })
    turns.startTurn({ streamId: id, reflectionId: chatId, triggerUserMessageId: id, model: 'kimi-k3-1-pro' })
    // Waiting with a timer gives control back to the event loop, so that the reply can go on and
    // the timer in `measureAsync` can notice blocks. A loop without a pause would itself be the
    // longest block.
    while (turns.isAnswering(chatId)) await new Promise((resolve) => setTimeout(resolve, 1))
    const turn = turns.getTurn(chatId)
    // A reply that fails early would block only briefly and look like a good result, so it ends
    // the benchmark instead.
    if (turn?.status !== 'completed') throw new Error(`The reply ended with ${turn?.error?.message}`)
  }
  // Without this, a summary stored by one run could spare the next run the work that is to be
  // measured.
  const deleteSummary = () => {
    getDatabase().prepare('update chats set summary = null where id = ?').run(chatId)
  }
  // Each run yields its own longest block, and the result is the median of these: the fourth
  // smallest of seven.
  const { blockedMs } = await measureAsync(getReply, { runs: 7, before: deleteSummary })
  return { what: 'longest block of the main process by a reply', ms: blockedMs, budget: 50 }
}
