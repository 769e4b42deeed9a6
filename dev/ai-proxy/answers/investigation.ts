import type { ChatToolCall } from '#services/ai/chat-types.ts'
import { type Completion, createToolCall } from '../completions.ts'
import { type AnalyzedText, analyzeText } from '../reading/analyzed-text.ts'
import { findThreadCandidates, hasThread, type ThreadCandidate } from '../reading/thread-candidates.ts'
import { type ChatBody, firstUserText, hasTool } from '../requests.ts'
import { type ToolResults, toolResults } from './tool-results.ts'

/**
 * Suggests new threads. A person or a topic gets a thread if it is mentioned on two days, or if the text shows that it
 * is more than a single event.
 */

const MAX_SEARCHES = 8
const MAX_MOMENTS_TO_READ = 12

interface Question {
  existing_threads: { name: string | null; type: string | null }[]
  current_moments: CurrentMoment[]
}

interface CurrentMoment {
  moment_index: number
  id: string
  name: string | null
  summary: string | null
  description: string
  entry_id: string
  entry_date: string
}

interface FoundMoment {
  id: string
  name: string | null
  summary: string | null
}

interface EarlierMoment extends FoundMoment {
  entry_id: string
  date: string | null
  content: string
}

type Analyzed<Moment> = Moment & { analyzedText: AnalyzedText }

/** A possible new thread, and the current moments that mention it. */
interface MentionedCandidate {
  candidate: ThreadCandidate
  currentMoments: CurrentMoment[]
}

/** Searches the journal for each possible thread, then reads the best results, and then submits the new threads. */
export function answerInvestigation(body: ChatBody): Completion {
  const question: Question = JSON.parse(firstUserText(body))
  const candidates = findNewThreadCandidates(question)
  const results = toolResults(body.messages)

  if (hasTool(body, 'find_moments') && !results.has('find_moments')) {
    const searches = createSearches(candidates)
    if (searches.length > 0) return { content: '', toolCalls: searches }
  }
  if (hasTool(body, 'get_moment') && !results.has('get_moment')) {
    const momentIds = selectMomentsToRead(results, question.current_moments)
    if (momentIds.length > 0) {
      return { content: '', toolCalls: momentIds.map((id) => createToolCall('get_moment', { id })) }
    }
  }
  return { content: '', toolCalls: [createThreadPlan(candidates, readEarlierMoments(results, question))] }
}

/** Returns the people and topics that the moments mention, and that have no thread yet. */
function findNewThreadCandidates({ existing_threads, current_moments }: Question): MentionedCandidate[] {
  const moments: Analyzed<CurrentMoment>[] = current_moments.map((moment) => ({
    ...moment,
    analyzedText: analyzeText([moment.name, moment.description || moment.summary].join('\n')),
  }))
  const texts = current_moments.map(({ description, summary }) => description || (summary ?? ''))
  return findThreadCandidates(texts)
    .filter((candidate) => !hasThread(candidate, existing_threads))
    .map((candidate) => ({
      candidate,
      currentMoments: moments.filter(({ analyzedText }) => candidate.isMentionedIn(analyzedText)),
    }))
    .filter(({ currentMoments }) => currentMoments.length > 0)
}

/**
 * Creates a search for each possible thread that is mentioned on only one day. If the search finds a mention on another
 * day, the thread is worth creating.
 */
function createSearches(candidates: MentionedCandidate[]): ChatToolCall[] {
  const mentionedOnOneDay = candidates.filter(({ currentMoments }) => countEntries(currentMoments) === 1)
  return mentionedOnOneDay
    .sort((a, b) => Number(b.candidate.isLasting) - Number(a.candidate.isLasting))
    .slice(0, MAX_SEARCHES)
    .map(({ candidate: { searchQuery: query } }) => {
      // The full-text index treats a whole Chinese clause as a single word. So search by meaning, too.
      const retrieval = /\p{Script=Han}/u.test(query) ? 'hybrid' : 'fts'
      return createToolCall('find_moments', { query, retrieval, limit: 8 })
    })
}

/**
 * Returns the ids of the moments to read. Takes the best result of each search first, then the second best, and so on,
 * so that every search is represented.
 */
function selectMomentsToRead(results: ToolResults, currentMoments: CurrentMoment[]): string[] {
  const currentIds = new Set(currentMoments.map(({ id }) => id))
  const searches = (results.get('find_moments') ?? []) as { moments?: FoundMoment[] }[]
  const earlierMoments = searches.map(({ moments = [] }) => moments.filter(({ id }) => !currentIds.has(id)))
  const selectedIds = new Set<string>()
  for (let rank = 0; rank < MAX_MOMENTS_TO_READ; rank++) {
    for (const moments of earlierMoments) {
      const moment = moments[rank]
      if (moment) selectedIds.add(moment.id)
    }
  }
  return [...selectedIds].slice(0, MAX_MOMENTS_TO_READ)
}

/** Returns the results of the tool `get_moment`, without the moments of the current entries. */
function readEarlierMoments(results: ToolResults, { current_moments }: Question): Analyzed<EarlierMoment>[] {
  const currentEntries = new Set(current_moments.map(({ entry_id }) => entry_id))
  const moments = (results.get('get_moment') ?? []) as EarlierMoment[]
  return moments
    .filter(({ entry_id }) => entry_id && !currentEntries.has(entry_id))
    .map((moment) => ({
      ...moment,
      analyzedText: analyzeText([moment.name, moment.content || moment.summary].join('\n')),
    }))
}

function createThreadPlan(candidates: MentionedCandidate[], earlierMoments: Analyzed<EarlierMoment>[]): ChatToolCall {
  const threads = []
  for (const { candidate, currentMoments } of candidates) {
    const otherMoments = earlierMoments.filter(({ analyzedText }) => candidate.isMentionedIn(analyzedText))
    if (!candidate.isLasting && countEntries([...currentMoments, ...otherMoments]) < 2) continue
    threads.push({
      ref: `N${threads.length + 1}`,
      name: candidate.name.slice(0, 96),
      type: candidate.type,
      current_moment_indices: currentMoments.map(({ moment_index }) => moment_index),
      other_moment_ids: [...new Set(otherMoments.map(({ id }) => id))],
    })
  }
  return createToolCall('submit_thread_plan', { threads })
}

const countEntries = (moments: { entry_id: string }[]) => new Set(moments.map(({ entry_id }) => entry_id)).size
