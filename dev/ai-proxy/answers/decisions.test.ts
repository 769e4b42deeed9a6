import { expect, test } from 'vitest'
import { GO_EMOTIONS } from '#shared/memory-vocabulary.ts'
import { answerEligibility, answerLinking, answerMoment, answerRelations } from './decisions.ts'

const namesAnsweredWithYes = ({ answers }: ReturnType<typeof answerMoment>) =>
  answers.filter((answer) => answer.type === 'predicate' && answer.probability > 0.8).map(({ name }) => name)

const predicate = (name: string, instructions = '') => ({ name, type: 'predicate' as const, instructions })
const score = (name: string) => ({
  name,
  type: 'score' as const,
  instructions: '',
  levels: ['0', '1', '2', '3', '4'].map((label) => ({ label, description: '' })),
})

test.each([
  ['Rain again.', true],
  ['今天很累', true],
  ['asdf', false],
  ['---', false],
])('decides whether "%s" is enough text to be analysed: %s', (input, isEligible) => {
  expect(
    namesAnsweredWithYes(answerEligibility({ model: 'm', input, questions: [predicate('eligible')] })),
  ).toHaveLength(+isEligible)
})

const THREADS = ['Running', 'Ana Torres', 'Mr Adeyemi', 'Will', 'Linden library', 'Klavier', 'Mum', '小李'].map(
  (name, i) => ({
    id: `0f8fad5b-d9cb-469f-a165-7086772895${i}0`,
    name,
    type: ['RELATIONSHIP', 'WORK'][name === 'Linden library' ? 1 : /Running|Klavier/.test(name) ? 2 : 0] ?? 'INTEREST',
  }),
)

test.each([
  ['I ran six kilometres. Later we ran out of milk.', ['Running']],
  ['We ran out of milk, and I will be late.', []],
  ['Running late again.', []],
  ["Ana's birthday. Will gave her a lamp.", ['Ana Torres', 'Will']],
  ['Adeyemi says I hold the bow too tightly.', ['Mr Adeyemi']],
  ['The new stairs are in at the library.', ['Linden library']],
  ['Heute Klavierstunde, danach Banana Split.', ['Klavier']],
  ['My mother called.', ['Mum']],
  ['晚上和小李吃火锅', ['小李']],
])('links "%s" to the threads %j', (description, names) => {
  const input = JSON.stringify({ thread_identity_rules: '', existing_threads: THREADS, moment: { description } })
  const questions = THREADS.map(({ id }, i) => predicate(`T${i + 65}`, `Thread ${id}: does the moment refer to it?`))
  const linked = namesAnsweredWithYes(answerLinking({ model: 'm', input, questions })).map(
    (name) => THREADS[+name.slice(1) - 65]?.name,
  )
  expect(linked).toEqual(names)
})

test.each([
  ['I was so proud of myself, and not angry at all.', ['pride']],
  ['Petra was furious. "I am sad," she said.', ['neutral']],
  ['Slept badly, anxious about the exam.', ['nervousness']],
  ['Ich war traurig und habe es nicht gezeigt.', ['sadness']],
])('finds the feelings in "%s": %j', (content, emotions) => {
  const questions = [score('significance'), ...GO_EMOTIONS.map((emotion) => predicate(`emotion_${emotion}`))]
  const answer = answerMoment({ model: 'm', input: JSON.stringify({ name: '', summary: '', content }), questions })
  expect(namesAnsweredWithYes(answer)).toEqual(emotions.map((emotion) => `emotion_${emotion}`))
})

test('judges what a moment means for a thread only by the sentences about the thread', () => {
  const moment = { name: '', summary: '', content: 'Signed up for a yoga course. Tom quit his job, and he is happy.' }
  const threads = [
    { thread_key: 'T1', name: 'Yoga', type: 'HEALTH' },
    { thread_key: 'T2', name: 'Tom', type: 'RELATIONSHIP' },
  ]
  const questions = threads.flatMap(({ thread_key: key }) => [
    score(`${key}_significance`),
    predicate(`${key}_beginning`),
    predicate(`${key}_ending`),
  ])
  const answer = answerRelations({ model: 'm', input: JSON.stringify({ moment, threads }), questions })
  expect(namesAnsweredWithYes(answer)).toEqual(['T1_beginning', 'T2_ending'])
})

test('reads what is left of a moment that was cut off at any place', () => {
  const moment = { name: 'On "the" ridge\\', summary: null, content: 'I was so proud of myself. Ana\n called.' }
  const threads = [{ thread_key: 'T1', name: 'Ana', type: 'RELATIONSHIP' }]
  const existing_threads = [{ id: 'T1', name: 'Ana', type: 'RELATIONSHIP' }]
  const pride = predicate('emotion_pride')
  const json = JSON.stringify(moment)
  for (let length = 1; length < json.length; length++) {
    const answer = answerMoment({ model: 'm', input: json.slice(0, length), questions: [pride] })
    expect(namesAnsweredWithYes(answer)).toEqual(length > json.indexOf('proud') + 4 ? ['emotion_pride'] : [])
  }
  const questions = [predicate('T1_beginning', 'Thread T1: does the moment refer to it?')]
  for (const answer of [answerLinking, answerRelations]) {
    const input = JSON.stringify({ existing_threads, moment, threads })
    for (let length = 1; length < input.length; length++) {
      expect(answer({ model: 'm', input: input.slice(0, length), questions }).answers).toHaveLength(1)
    }
  }
})
