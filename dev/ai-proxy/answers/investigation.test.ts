import { expect, test } from 'vitest'
import type { ChatMessage } from '#services/ai/chat-types.ts'
import { answerInvestigation } from './investigation.ts'

const TOOLS = ['get_moment', 'find_moments', 'submit_thread_plan']

const day = (entry: string, ...texts: string[]) =>
  texts.map((description, i) => ({ id: `${entry}-${i}`, entry_id: entry, name: '', summary: '', description }))

function investigate(
  moments: ReturnType<typeof day>,
  {
    known = [],
    tools = ['submit_thread_plan'],
    messages = [],
  }: { known?: object[]; tools?: string[]; messages?: ChatMessage[] } = {},
) {
  const current_moments = moments.map((moment, moment_index) => ({ moment_index, ...moment }))
  const question = JSON.stringify({ existing_threads: known, current_moments })
  const { toolCalls = [] } = answerInvestigation({
    model: 'm',
    messages: [{ role: 'user', content: question }, ...messages],
    tools: tools.map((name) => ({ type: 'function', function: { name, parameters: {} } })),
  })
  const calls = toolCalls.map((call) => ({ name: call.function.name, args: JSON.parse(call.function.arguments) }))
  return { toolCalls, calls, threads: calls[0]?.args.threads }
}

test.each([
  ['what is lasting by itself', [day('a', 'My sister Ana came by. Piano lesson at four.')], ['Ana', 'Piano']],
  ['what stands in two days', [day('a', 'Tom was late again.'), day('b', 'Lunch with Tom.')], ['Tom']],
  ['nothing of one day, however often', [day('a', 'Lunch with Tom.', 'Tom rang me.')], []],
  ['the family as the writer calls it', [day('a', 'Mom called.'), day('b', 'Told Mom about it.')], ['Mom']],
  ['each grandmother by herself', [day('a', '外婆来了。'), day('b', '外婆包饺子。')], ['外婆']],
  [
    'no run of what went well',
    [day('a', 'Die Prüfung ist gut gelaufen.'), day('b', '8 km Rad gefahren.'), day('c', 'Um den See gelaufen.')],
    [],
  ],
  ['no sore back for whoever came back', [day('a', 'My back hurts.'), day('b', 'Came back late.')], []],
  ['nobody called So', [day('a', 'Tired… So went to bed.'), day('b', 'So we left.')], []],
  ['no city that somebody misses', [day('a', 'I miss Berlin.'), day('b', 'Home from Berlin.')], []],
  ['German nouns only where they are people', [day('a', 'Mit Freude gekocht.'), day('b', 'Mit Freude geputzt.')], []],
])('makes threads of %s', (_what, days, names) => {
  expect(investigate(days.flat()).threads.map(({ name }: { name: string }) => name)).toEqual(names)
})

test('a subject that has a thread, under whatever name, gets no second one', () => {
  const known = [
    { name: 'ana  torres', type: 'RELATIONSHIP' },
    { name: 'Marathon training', type: 'INTEREST' },
  ]
  expect(investigate(day('a', 'My sister Ana and I have running practice every week.'), { known }).threads).toEqual([])
})

test('searches earlier days, reads what it found, and then submits its plan alone', () => {
  const today = day('b', 'Lunch with Tom.')
  const first = investigate(today, { tools: TOOLS })
  expect(first.calls).toEqual([{ name: 'find_moments', args: { query: 'Tom', retrieval: 'fts', limit: 8 } }])

  const answer = (calls: typeof first.toolCalls, result: object): ChatMessage[] => [
    { role: 'assistant', content: '', tool_calls: calls },
    ...calls.map(({ id }) => ({ role: 'tool' as const, tool_call_id: id, content: JSON.stringify(result) })),
  ]
  const messages = answer(first.toolCalls, { moments: [{ id: 'a-0' }, { id: 'b-0' }] })
  const second = investigate(today, { tools: TOOLS, messages })
  expect(second.calls).toEqual([{ name: 'get_moment', args: { id: 'a-0' } }])

  messages.push(...answer(second.toolCalls, { id: 'a-0', entry_id: 'a', content: 'Tom moved in next door.' }))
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
