import type { DecisionAnswer, DecisionQuestion } from '#services/ai/decisions.ts'
import { analyzeText } from '../reading/analyzed-text.ts'
import { findFeelings } from '../reading/feelings.ts'
import { normalizedWords } from '../reading/text.ts'
import { createMentionTest, sentencesAbout, type Thread } from '../reading/thread-mentions.ts'
import { parseTruncatedJson } from '../reading/truncated-json.ts'
import type { DecisionsBody } from '../requests.ts'
import { findEventTags } from '../words/event-tags.ts'

/** The probabilities for "yes" and "no". They aren't exactly 1 and 0, because this simple analysis can be wrong. */
const YES = 0.95
const NO = 0.05
const CONFIDENCE = 0.9

interface Moment {
  name?: string | null
  summary?: string | null
  content?: string | null
  description?: string | null
}

type ThreadWithId = Thread & { id: string }
type ThreadWithKey = Thread & { thread_key: string }

/** Decides whether an entry has enough text to be analysed: more than one word. */
export const answerEligibility = ({ input, questions }: DecisionsBody) =>
  answerQuestions(questions, () => normalizedWords(input).length > 1)

/** Decides for each thread whether a moment mentions it. */
export function answerLinking({ input, questions }: DecisionsBody) {
  const { existing_threads: threads = [], moment = {} } = parseTruncatedJson<{
    existing_threads: ThreadWithId[]
    moment: Moment
  }>(input)
  const momentText = analyzeText([moment.name, moment.summary, moment.description].filter(Boolean).join('\n'))
  const threadsById = new Map(threads.map((thread) => [thread.id, thread]))
  return answerQuestions(questions, ({ instructions }) => {
    const threadId = instructions.match(/[\w-]+/g)?.find((word) => threadsById.has(word)) ?? ''
    const thread = threadsById.get(threadId)
    return thread !== undefined && createMentionTest(thread)(momentText)
  })
}

/** Rates how important a moment is, and decides which feelings the writer had. */
export function answerMoment({ input, questions }: DecisionsBody) {
  const text = getMomentText(parseTruncatedJson<Moment>(input))
  const feelings: ReadonlySet<string> = findFeelings(text)
  return answerQuestions(questions, ({ name }) => {
    if (name === 'significance') return rateSignificance(text)
    const feeling = name.replace('emotion_', '')
    return feeling === 'neutral' ? feelings.size === 0 : feelings.has(feeling)
  })
}

/**
 * Decides what a moment means for each of its threads, such as a beginning or a setback. Looks only at the sentences
 * about the thread.
 */
export function answerRelations({ input, questions }: DecisionsBody) {
  const { moment = {}, threads = [] } = parseTruncatedJson<{ moment: Moment; threads: ThreadWithKey[] }>(input)
  const text = getMomentText(moment)
  const relations = new Map(threads.map((thread) => [thread.thread_key, rateRelation(sentencesAbout(thread, text))]))
  return answerQuestions(questions, ({ name }) => {
    // A question is called "T1_significance" or "T1_beginning", for example.
    const [threadKey = '', subject = ''] = name.split(/_(.*)/)
    const relation = relations.get(threadKey)
    if (!relation) return false
    return subject === 'significance' ? relation.significance : relation.tags.has(subject)
  })
}

const rateRelation = (text: string) => ({
  significance: rateSignificance(text),
  tags: findEventTags(text) as ReadonlySet<string>,
})

/** Returns the writer's own text of a moment. Uses the name and summary only if there is no such text. */
const getMomentText = ({ name, summary, content, description }: Moment) =>
  content || description || [name, summary].filter(Boolean).join('. ')

/** Rates the importance of a text: 1, and one more for each special sign, such as a feeling or a decision. */
function rateSignificance(text: string): number {
  const tags = findEventTags(text)
  const specialSigns = [
    findFeelings(text).size > 0,
    tags.has('decision'),
    tags.has('firstTime') || tags.has('lastTime'),
    tags.has('birthOrDeath'),
  ]
  return 1 + specialSigns.filter(Boolean).length
}

/** Answers each question with the result of `decide`: true or false, or a number for a score. */
function answerQuestions(questions: DecisionQuestion[], decide: (question: DecisionQuestion) => boolean | number) {
  const answers = questions.map((question): DecisionAnswer => {
    const { name, type } = question
    const decision = Number(decide(question))
    if (type === 'predicate') return { name, type, probability: decision > 0 ? YES : NO }
    if (type === 'score') {
      return { name, type, score: Math.min(decision, question.levels.length - 1), confidence: CONFIDENCE }
    }
    return { name, type, choice: question.choices[0]?.value ?? '', confidence: 0 }
  })
  return { answers }
}
