import { type Completion, callTool } from '../completions.ts'
import { type ChatBody, hasTool, textOf } from '../kinds.ts'
import { type Passage, read } from '../reading/passage.ts'
import { isKnown, subjectsIn } from '../reading/subjects.ts'
import { toolResults } from './tool-results.ts'

/** Looks for new threads: what stands in two days makes one, and what is lasting by itself at once. */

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
  const question: Question = JSON.parse(textOf(body.messages.find(({ role }) => role === 'user')))
  const moments = question.current_moments.map((moment) => ({
    ...moment,
    passage: read([moment.name, moment.description || moment.summary].join('\n')),
  }))
  const subjects = subjectsIn(
    question.current_moments.map(({ description, summary }) => description || (summary ?? '')),
  )
    .filter((subject) => !isKnown(subject, question.existing_threads))
    .map((subject) => ({ subject, current: moments.filter(({ passage }) => subject.isIn(passage)) }))
    .filter(({ current }) => current.length > 0)

  const results = toolResults(body.messages)
  if (hasTool(body, 'find_moments') && !results.has('find_moments')) {
    const uncertain = subjects
      .filter(({ current }) => daysOf(current) === 1)
      .sort((a, b) => Number(b.subject.isLasting) - Number(a.subject.isLasting))
    const searches = uncertain.slice(0, MOST_SEARCHES).map(({ subject: { query } }) => {
      // The index of words takes a Chinese clause for one word.
      const retrieval = /\p{Script=Han}/u.test(query) ? 'hybrid' : 'fts'
      return callTool('find_moments', { query, retrieval, limit: 8 })
    })
    if (searches.length > 0) return { content: '', toolCalls: searches }
  }
  if (hasTool(body, 'get_moment') && !results.has('get_moment')) {
    const found = (results.get('find_moments') ?? []) as { moments?: FoundMoment[] }[]
    const current = new Set(moments.map(({ id }) => id))
    const hits = worthReading(found.map(({ moments = [] }) => moments.filter(({ id }) => !current.has(id))))
    if (hits.length > 0) return { content: '', toolCalls: hits.map((id) => callTool('get_moment', { id })) }
  }

  const currentEntries = new Set(moments.map(({ entry_id }) => entry_id))
  const earlier = ((results.get('get_moment') ?? []) as ReadMoment[])
    .filter(({ entry_id }) => entry_id && !currentEntries.has(entry_id))
    .map((moment) => ({ ...moment, passage: read([moment.name, moment.content || moment.summary].join('\n')) }))
  const threads = subjects
    .map(({ subject, current }) => ({
      subject,
      current,
      others: earlier.filter(({ passage }) => subject.isIn(passage)),
    }))
    .filter(({ subject, current, others }) => subject.isLasting || daysOf([...current, ...others]) > 1)
  return {
    content: '',
    toolCalls: [
      callTool('submit_thread_plan', {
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

const daysOf = (moments: { entry_id: string; passage: Passage }[]) =>
  new Set(moments.map(({ entry_id }) => entry_id)).size

/** The best of each search first, so that no subject takes all the places. */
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
