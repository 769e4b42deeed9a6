import { openTenYearJournal } from '#dev/journal/ten-years.ts'
import { ReflectionTurnManager } from '#main/chat/turn-manager.ts'
import { getDatabase } from '#main/db/connection.ts'
import { appendMessage, findLatestPromptId } from '#main/db-ops/chat-messages.ts'
import { listChats, softDeleteChat } from '#main/db-ops/chats.ts'
import { getOldestJournalReflectionDate, listJournalReflections } from '#main/db-ops/journal-reflections.ts'
import { commitRewind, stageRewind } from '#main/db-ops/reflection-rewind.ts'
import { getSessionTokenService } from '#main/session/session-tokens.ts'
import { startService } from './ai-service.ts'
import { type Figure, median, time, watched } from './figures.ts'

export async function figures(): Promise<Figure[]> {
  const close = openTenYearJournal()
  const service = await startService()
  try {
    const [longest, ...others] = chatsByLength()
    return [...lists(), ...writes(longest, others), ...(await replies(service.url, longest))]
  } finally {
    service.stop()
    close()
  }
}

function chatsByLength(): [string, ...string[]] {
  return getDatabase()
    .prepare<[], string>('select chat_id from chat_messages group by chat_id order by count(*) desc')
    .pluck()
    .all() as [string, ...string[]]
}

function lists(): Figure[] {
  return [
    { what: 'list all reflections', ms: time(listChats), budget: 50 },
    { what: 'reflections of a month', ms: time(() => listJournalReflections('2026-05-01', '2026-05-31')), budget: 10 },
    { what: 'reflections of a year', ms: time(() => listJournalReflections('2025-12-31', '2026-12-31')), budget: 50 },
    { what: 'oldest day with a reflection', ms: time(getOldestJournalReflectionDate), budget: 5 },
  ]
}

function writes(longest: string, others: string[]): Figure[] {
  const say = () => appendMessage({ chatId: longest, role: 'user', content: 'What has changed since?' })
  let prompt = ''
  const before = () => {
    prompt = findLatestPromptId(longest) ?? ''
    stageRewind(longest, prompt, '')
  }
  const rewind = () => commitRewind(longest, prompt, 'What has changed?', 'kimi-k3-1-pro')
  return [
    { what: 'store a message', ms: time(say), budget: 5 },
    { what: 'ask the last question anew', ms: time(rewind, { before }), budget: 5 },
    { what: 'delete a reflection', ms: time(() => softDeleteChat(others.pop() as string)), budget: 5 },
  ]
}

/** In the longest reflection, whose older half has to be summed up first. */
async function replies(proxyUrl: string, chatId: string): Promise<Figure[]> {
  getSessionTokenService().setSession('any')
  const turns = new ReflectionTurnManager(proxyUrl)
  const answer = async (content: string) => {
    const { id } = appendMessage({ chatId, role: 'user', content })
    const request = { streamId: id, reflectionId: chatId, triggerUserMessageId: id, model: 'kimi-k3-1-pro' } as const
    turns.startTurn(request)
    while (turns.isAnswering(chatId)) await new Promise((resolve) => setTimeout(resolve, 1))
    const turn = turns.getTurn(chatId)
    if (turn?.status !== 'completed') throw new Error(`The reply ended with ${turn?.error?.message}`)
  }
  const runs: number[] = []
  for (let run = 0; run < 7; run++) {
    getDatabase().prepare('update chats set summary = null where id = ?').run(chatId)
    runs.push((await watched(() => answer('When was I last in the garden?'))).held)
  }
  return [{ what: 'longest hold of the main process during a reply', ms: median(runs), budget: 50 }]
}
