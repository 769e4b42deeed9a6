import { type Completion, createToolCall } from '../completions.ts'
import { type ChatBody, hasTool, messageText } from '../kinds.ts'
import { type AnalyzedText, analyzeText } from '../reading/analyzed-text.ts'
import { findThreadCandidates, hasThread } from '../reading/thread-candidates.ts'
import { toolResults } from './tool-results.ts'

/**
 * Suggests new threads. A person or a topic gets a thread if it is mentioned on two days, or if the text shows that it
 * is more than a single event.
 */

const MOST_SEARCHES = 8
const MOST_READ = 12

interface Question {
  existing_threads: { name: string | null; type: string | null }[]
  current_moments: {
    moment_index: number
    id: string
    name: string | null
    summary: string | null
    description: string
    entry_id: string
    entry_date: string
  }[]
}

interface FoundMoment {
  id: string
  name: string | null
  summary: string | null
}
interface ReadMoment extends FoundMoment {
  entry_id: string
  date: string | null
  content: string
}

export function answerInvestigation(body: ChatBody): Completion {
  const question: Question = JSON.parse(messageText(body.messages.find(({ role }) => role === 'user')))
  const moments = question.current_moments.map((moment) => ({
    ...moment,
    passage: analyzeText([moment.name, moment.description || moment.summary].join('\n')),
  }))
  const subjects = findThreadCandidates(
    question.current_moments.map(({ description, summary }) => description || (summary ?? '')),
  )
    .filter((subject) => !hasThread(subject, question.existing_threads))
    .map((subject) => ({ subject, current: moments.filter(({ passage }) => subject.isMentionedIn(passage)) }))
    .filter(({ current }) => current.length > 0)

  const results = toolResults(body.messages)
  if (hasTool(body, 'find_moments') && !results.has('find_moments')) {
    const uncertain = subjects
      .filter(({ current }) => daysOf(current) === 1)
      .sort((a, b) => Number(b.subject.isLasting) - Number(a.subject.isLasting))
    const searches = uncertain.slice(0, MOST_SEARCHES).map(({ subject: { searchQuery: query } }) => {
      // The full-text index takes a whole Chinese clause for one word, so search by meaning, too.
      const retrieval = /\p{Script=Han}/u.test(query) ? 'hybrid' : 'fts'
      return createToolCall('find_moments', { query, retrieval, limit: 8 })
    })
    if (searches.length > 0) return { content: '', toolCalls: searches }
  }
  if (hasTool(body, 'get_moment') && !results.has('get_moment')) {
    const found = (results.get('find_moments') ?? []) as { moments?: FoundMoment[] }[]
    const current = new Set(moments.map(({ id }) => id))
    const hits = worthReading(found.map(({ moments = [] }) => moments.filter(({ id }) => !current.has(id))))
    if (hits.length > 0) return { content: '', toolCalls: hits.map((id) => createToolCall('get_moment', { id })) }
  }

  const currentEntries = new Set(moments.map(({ entry_id }) => entry_id))
  const earlier = ((results.get('get_moment') ?? []) as ReadMoment[])
    .filter(({ entry_id }) => entry_id && !currentEntries.has(entry_id))
    .map((moment) => ({ ...moment, passage: analyzeText([moment.name, moment.content || moment.summary].join('\n')) }))
  const threads = subjects
    .map(({ subject, current }) => ({
      subject,
      current,
      others: earlier.filter(({ passage }) => subject.isMentionedIn(passage)),
    }))
    .filter(({ subject, current, others }) => subject.isLasting || daysOf([...current, ...others]) > 1)
  return {
    content: '',
    toolCalls: [
      createToolCall('submit_thread_plan', {
        threads: threads.map(({ subject, current, others }, i) => ({
          ref: `N${i + 1}`,
          name: subject.name.slice(0, 96),
          type: subject.type,
          current_moment_indices: current.map(({ moment_index }) => moment_index),
          other_moment_ids: [...new Set(others.map(({ id }) => id))],
        })),
      }),
    ],
  }
}

const daysOf = (moments: { entry_id: string; passage: AnalyzedText }[]) =>
  new Set(moments.map(({ entry_id }) => entry_id)).size

/**
 * Returns the ids of the moments to read. Takes the best result of each search first, then the second best, and so on,
 * so that every search is represented.
 */
function worthReading(searches: FoundMoment[][]): string[] {
  const ids = new Set<string>()
  for (let rank = 0; rank < MOST_READ; rank++) {
    for (const hits of searches) {
      const hit = hits[rank]
      if (hit) ids.add(hit.id)
    }
  }
  return [...ids].slice(0, MOST_READ)
}
