import { analyzeText } from '../reading/analyzed-text.ts'
import { createMentionTest, type Thread } from '../reading/thread-mentions.ts'
import { type ChatBody, firstUserText } from '../requests.ts'
import { mentionsImage } from '../words/event-tags.ts'

interface DayMemories {
  moments: Moment[]
  threads: (Thread & { thread_key: string })[]
}

interface Moment {
  moment_key: string
  name: string | null
  summary: string | null
  content: string | null
}

/**
 * Chooses the moment to which an image belongs. Without a model, the service can't see the image. It therefore chooses
 * the first moment whose text mentions an image, or else the first moment of the day.
 */
export function answerImage(body: ChatBody) {
  const { moments, threads }: DayMemories = JSON.parse(firstUserText(body).trim())
  const moment = moments.find((candidate) => mentionsImage(momentText(candidate))) ?? moments[0]
  const text = analyzeText(moment ? momentText(moment) : '')
  const mentionedThreads = threads.filter((thread) => createMentionTest(thread)(text))
  return {
    moment_key: moment?.moment_key ?? null,
    thread_keys: mentionedThreads.map(({ thread_key }) => thread_key),
  }
}

const momentText = ({ name, summary, content }: Moment) => [name, content || summary].join('\n')
