import type { DecisionAnswer, DecisionQuestion } from '#services/ai/decisions.ts'
import type { DecisionsBody } from '../kinds.ts'
import { analyzeText } from '../reading/analyzed-text.ts'
import { findFeelings } from '../reading/feelings.ts'
import { normalizedWords } from '../reading/text.ts'
import { createMentionTest, sentencesAbout, type Thread } from '../reading/thread-mentions.ts'
import { parseTruncatedJson } from '../reading/truncated-json.ts'
import { findEventTags } from '../words/event-tags.ts'

/** The probabilities of all answers. They aren't exactly 1 and 0, because rules can be wrong. */
const YES = 0.95
const NO = 0.05
const CONFIDENCE = 0.9

interface Moment {
  name?: string | null
  summary?: string | null
  content?: string | null
  description?: string | null
}

/** Returns the writer's own text of a moment. Uses the name and summary only if there is no such text. */
const wordsOfMoment = ({ name, summary, content, description }: Moment) =>
  content || description || [name, summary].filter(Boolean).join('. ')

/** Decides whether an entry has enough text to be analysed: more than one word. */
export const answerEligibility = ({ input, questions }: DecisionsBody) =>
  answerEach(questions, () => normalizedWords(input).length > 1)

/** Decides for each thread whether a moment mentions it. */
export function answerLinking({ input, questions }: DecisionsBody) {
  const { existing_threads: threads = [], moment = {} } = parseTruncatedJson<{
    existing_threads: (Thread & { id: string })[]
    moment: Moment
  }>(input)
  const passage = analyzeText([moment.name, moment.summary, moment.description].filter(Boolean).join('\n'))
  const byId = new Map(threads.map((thread) => [thread.id, thread]))
  return answerEach(questions, ({ instructions }) => {
    const id = instructions.match(/[\w-]+/g)?.find((word) => byId.has(word))
    return id !== undefined && createMentionTest(byId.get(id) ?? {})(passage)
  })
}

/** Rates how important a moment is, and decides which feelings the writer had. */
export function answerMoment({ input, questions }: DecisionsBody) {
  const text = wordsOfMoment(parseTruncatedJson<Moment>(input))
  const feelings: ReadonlySet<string> = findFeelings(text)
  return answerEach(questions, ({ name }) => {
    if (name === 'significance') return weightOf(text)
    const feeling = name.replace('emotion_', '')
    return feeling === 'neutral' ? feelings.size === 0 : feelings.has(feeling)
  })
}

/**
 * Decides what a moment means for each of its threads, such as a beginning or a setback. Only the sentences about the
 * thread count.
 */
export function answerRelations({ input, questions }: DecisionsBody) {
  const { moment = {}, threads = [] } = parseTruncatedJson<{
    moment: Moment
    threads: (Thread & { thread_key: string })[]
  }>(input)
  const text = wordsOfMoment(moment)
  const about = new Map(
    threads.map((thread) => {
      const sentences = sentencesAbout(thread, text)
      return [
        thread.thread_key,
        { weight: weightOf(sentences), signs: findEventTags(sentences) as ReadonlySet<string> },
      ]
    }),
  )
  return answerEach(questions, ({ name }) => {
    const [key = '', tag = ''] = name.split(/_(.*)/)
    const { weight = 0, signs } = about.get(key) ?? {}
    return tag === 'significance' ? weight : (signs?.has(tag) ?? false)
  })
}

/** Rates the importance of a text: 1 for an ordinary day, and one more for each sign of something special. */
function weightOf(text: string): number {
  const signs = findEventTags(text)
  const more = [
    findFeelings(text).size > 0,
    signs.has('decision'),
    signs.has('firstTime') || signs.has('lastTime'),
    signs.has('birthOrDeath'),
  ]
  return 1 + more.filter(Boolean).length
}

function answerEach(questions: DecisionQuestion[], decide: (question: DecisionQuestion) => boolean | number) {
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
