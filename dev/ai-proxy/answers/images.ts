import type { ChatBody } from '../kinds.ts'
import { messageText } from '../kinds.ts'
import { analyzeText } from '../reading/analyzed-text.ts'
import { createMentionTest, type Thread } from '../reading/thread-mentions.ts'
import { mentionsImage } from '../words/event-tags.ts'

interface Memories {
  moments: { moment_key: string; name: string | null; summary: string | null; content: string | null }[]
  threads: (Thread & { thread_key: string })[]
}

/**
 * Chooses the moment to which an image belongs. The rules can't see the image, so they choose the first moment that
 * mentions one, or else the first moment of the day.
 */
export function answerImage({ messages }: ChatBody) {
  const { moments, threads }: Memories = JSON.parse(messageText(messages.find(({ role }) => role === 'user')).trim())
  const textOfMoment = (moment: Memories['moments'][number]) =>
    [moment.name, moment.content || moment.summary].join('\n')
  const moment = moments.find((candidate) => mentionsImage(textOfMoment(candidate))) ?? moments[0]
  const passage = analyzeText(moment ? textOfMoment(moment) : '')
  const named = threads.filter((thread) => createMentionTest(thread)(passage))
  return { moment_key: moment?.moment_key ?? null, thread_keys: named.map(({ thread_key }) => thread_key) }
}
