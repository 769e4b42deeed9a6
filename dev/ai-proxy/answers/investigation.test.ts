import { expect, test } from 'vitest'
import type { ChatMessage } from '#services/ai/chat-types.ts'
import { answerInvestigation } from './investigation.ts'

const TOOLS = ['get_moment', 'find_moments', 'submit_thread_plan']

const createMoments = (entry: string, ...texts: string[]) =>
  texts.map((description, i) => ({ id: `${entry}-${i}`, entry_id: entry, name: '', summary: '', description }))

function investigate(
  moments: ReturnType<typeof createMoments>,
  {
    known: existingThreads = [],
    tools = ['submit_thread_plan'],
    messages = [],
  }: { known?: object[]; tools?: string[]; messages?: ChatMessage[] } = {},
) {
  const current_moments = moments.map((moment, moment_index) => ({ moment_index, ...moment }))
  const question = JSON.stringify({ existing_threads: existingThreads, current_moments })
  const { toolCalls = [] } = answerInvestigation({
    model: 'm',
    messages: [{ role: 'user', content: question }, ...messages],
    tools: tools.map((name) => ({ type: 'function', function: { name, parameters: {} } })),
  })
  const calls = toolCalls.map((call) => ({ name: call.function.name, args: JSON.parse(call.function.arguments) }))
  return { toolCalls, calls, threads: calls[0]?.args.threads }
}

test.each([
  [
    'what is clearly more than a single event',
    [createMoments('a', 'My sister Ana came by. Piano lesson at four.')],
    ['Ana', 'Piano'],
  ],
  [
    'what is mentioned on two days',
    [createMoments('a', 'Tom was late again.'), createMoments('b', 'Lunch with Tom.')],
    ['Tom'],
  ],
  ['nothing that is only mentioned on one day', [createMoments('a', 'Lunch with Tom.', 'Tom rang me.')], []],
  [
    'a family member, with the name that the writer uses',
    [createMoments('a', 'Mom called.'), createMoments('b', 'Told Mom about it.')],
    ['Mom'],
  ],
  ['each of two grandmothers', [createMoments('a', '外婆来了。'), createMoments('b', '外婆包饺子。')], ['外婆']],
  [
    'no running if "gelaufen" means something else',
    [
      createMoments('a', 'Die Prüfung ist gut gelaufen.'),
      createMoments('b', '8 km Rad gefahren.'),
      createMoments('c', 'Um den See gelaufen.'),
    ],
    [],
  ],
  [
    'no back pain if somebody "came back"',
    [createMoments('a', 'My back hurts.'), createMoments('b', 'Came back late.')],
    [],
  ],
  ['no person called "So"', [createMoments('a', 'Tired… So went to bed.'), createMoments('b', 'So we left.')], []],
  [
    'no city, even if the writer misses it',
    [createMoments('a', 'I miss Berlin.'), createMoments('b', 'Home from Berlin.')],
    [],
  ],
  [
    'no German noun as a person',
    [createMoments('a', 'Mit Freude gekocht.'), createMoments('b', 'Mit Freude geputzt.')],
    [],
  ],
])('suggests threads for %s', (_what, days, names) => {
  expect(investigate(days.flat()).threads.map(({ name }: { name: string }) => name)).toEqual(names)
})

test('suggests no second thread for something that has one under another name', () => {
  const known = [
    { name: 'ana  torres', type: 'RELATIONSHIP' },
    { name: 'Marathon training', type: 'INTEREST' },
  ]
  expect(
    investigate(createMoments('a', 'My sister Ana and I have running practice every week.'), { known }).threads,
  ).toEqual([])
})

test('searches earlier days, reads the moments that it has found, and then submits its plan', () => {
  const today = createMoments('b', 'Lunch with Tom.')
  const first = investigate(today, { tools: TOOLS })
  expect(first.calls).toEqual([{ name: 'find_moments', args: { query: 'Tom', retrieval: 'fts', limit: 8 } }])

  const toolMessages = (calls: typeof first.toolCalls, result: object): ChatMessage[] => [
    { role: 'assistant', content: '', tool_calls: calls },
    ...calls.map(({ id }) => ({ role: 'tool' as const, tool_call_id: id, content: JSON.stringify(result) })),
  ]
  const messages = toolMessages(first.toolCalls, { moments: [{ id: 'a-0' }, { id: 'b-0' }] })
  const second = investigate(today, { tools: TOOLS, messages })
  expect(second.calls).toEqual([{ name: 'get_moment', args: { id: 'a-0' } }])

  messages.push(...toolMessages(second.toolCalls, { id: 'a-0', entry_id: 'a', content: 'Tom moved in next door.' }))
  expect(investigate(today, { tools: TOOLS, messages }).calls).toEqual([
    {
      name: 'submit_thread_plan',
      args: {
        threads: [
          { ref: 'N1', name: 'Tom', type: 'RELATIONSHIP', current_moment_indices: [0], other_moment_ids: ['a-0'] },
        ],
      },
    },
  ])
})
