import type { ChatBody } from '../kinds.ts'
import { textOf } from '../kinds.ts'
import { read } from '../reading/passage.ts'
import { mentioning, type Thread } from '../reading/threads.ts'
import { speaksOfPicture } from '../words/signs.ts'

interface Memories {
  moments: { moment_key: string; name: string | null; summary: string | null; content: string | null }[]
  threads: (Thread & { thread_key: string })[]
}

/** Rules see no picture. It goes to the moment that speaks of one, else to the first of its day. */
export function answerImage({ messages }: ChatBody) {
  const { moments, threads }: Memories = JSON.parse(textOf(messages.find(({ role }) => role === 'user')).trim())
  const textOfMoment = (moment: Memories['moments'][number]) =>
    [moment.name, moment.content || moment.summary].join('\n')
  const moment = moments.find((candidate) => speaksOfPicture(textOfMoment(candidate))) ?? moments[0]
  const passage = read(moment ? textOfMoment(moment) : '')
  const named = threads.filter((thread) => mentioning(thread)(passage))
  return { moment_key: moment?.moment_key ?? null, thread_keys: named.map(({ thread_key }) => thread_key) }
}
