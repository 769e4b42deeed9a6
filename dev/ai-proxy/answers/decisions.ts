import type { DecisionAnswer, DecisionQuestion } from '#services/ai/decisions.ts'
import type { DecisionsBody } from '../kinds.ts'
import { readCutJson } from '../reading/cut-json.ts'
import { feelingsIn } from '../reading/feelings.ts'
import { read } from '../reading/passage.ts'
import { wordsOf } from '../reading/text.ts'
import { mentioning, sentencesAbout, type Thread } from '../reading/threads.ts'
import { signsIn } from '../words/signs.ts'

/** One answer a question. Rules are never in doubt, but a program may want to see that they are only rules. */
const YES = 0.95
const NO = 0.05
const CONFIDENCE = 0.9

interface Moment {
  name?: string | null
  summary?: string | null
  content?: string | null
  description?: string | null
}

/** The writer's own words. A summary is somebody else's, and only counts where there is nothing else. */
const wordsOfMoment = ({ name, summary, content, description }: Moment) =>
  content || description || [name, summary].filter(Boolean).join('. ')

/** One word is no page, in whatever script. */
export const answerEligibility = ({ input, questions }: DecisionsBody) =>
  answerEach(questions, () => wordsOf(input).length > 1)

/** Does the moment speak of this thread? */
export function answerLinking({ input, questions }: DecisionsBody) {
  const { existing_threads: threads = [], moment = {} } = readCutJson<{
    existing_threads: (Thread & { id: string })[]
    moment: Moment
  }>(input)
  const passage = read([moment.name, moment.summary, moment.description].filter(Boolean).join('\n'))
  const byId = new Map(threads.map((thread) => [thread.id, thread]))
  return answerEach(questions, ({ instructions }) => {
    const id = instructions.match(/[\w-]+/g)?.find((word) => byId.has(word))
    return id !== undefined && mentioning(byId.get(id) ?? {})(passage)
  })
}

/** How much a moment weighs, and what its writer felt. */
export function answerMoment({ input, questions }: DecisionsBody) {
  const text = wordsOfMoment(readCutJson<Moment>(input))
  const feelings: ReadonlySet<string> = feelingsIn(text)
  return answerEach(questions, ({ name }) => {
    if (name === 'significance') return weightOf(text)
    const feeling = name.replace('emotion_', '')
    return feeling === 'neutral' ? feelings.size === 0 : feelings.has(feeling)
  })
}

/** What a moment is to each of its threads: only the sentences about a thread count. */
export function answerRelations({ input, questions }: DecisionsBody) {
  const { moment = {}, threads = [] } = readCutJson<{ moment: Moment; threads: (Thread & { thread_key: string })[] }>(
    input,
  )
  const text = wordsOfMoment(moment)
  const about = new Map(
    threads.map((thread) => {
      const sentences = sentencesAbout(thread, text)
      return [thread.thread_key, { weight: weightOf(sentences), signs: signsIn(sentences) as ReadonlySet<string> }]
    }),
  )
  return answerEach(questions, ({ name }) => {
    const [key = '', tag = ''] = name.split(/_(.*)/)
    const { weight = 0, signs } = about.get(key) ?? {}
    return tag === 'significance' ? weight : (signs?.has(tag) ?? false)
  })
}

/** 1 is an ordinary day; each sign of more adds one. */
function weightOf(text: string): number {
  const signs = signsIn(text)
  const more = [
    feelingsIn(text).size > 0,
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
