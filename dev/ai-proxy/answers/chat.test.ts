import { expect, test } from 'vitest'
import type { ChatMessage } from '#services/ai/chat-types.ts'
import { answerSummary, answerTitle } from './chat-title-and-summary.ts'
import { answerReply } from './reply.ts'

const SYSTEM_MESSAGE = { role: 'system' as const, content: 'You are a companion.\n\nToday is Saturday, 2027-04-10.' }
const JOURNAL_TOOLS = ['get_entry_by_date', 'find_moments'].map((name) => ({
  type: 'function' as const,
  function: { name, parameters: {} },
}))

const answerChat = (messages: ChatMessage[], tools = JOURNAL_TOOLS) =>
  answerReply({ model: 'm', messages: [SYSTEM_MESSAGE, ...messages], tools })
const userMessage = (content: string) => ({ role: 'user' as const, content })

test.each([
  ['What did I do yesterday?', 'get_entry_by_date', { date: '2027-04-09' }],
  ['Show me 24 December.', 'get_entry_by_date', { date: '2026-12-24' }],
  ['Was war am 3. März?', 'get_entry_by_date', { date: '2027-03-03' }],
  ['Was war am 24.12.?', 'get_entry_by_date', { date: '2026-12-24' }],
  ['What did I do on Dec 24?', 'get_entry_by_date', { date: '2026-12-24' }],
  ['How was running last week?', 'find_moments', { query: 'running', from: '2027-03-29', to: '2027-04-04' }],
  ['How was running this weekend?', 'find_moments', { query: 'running', from: '2027-04-10', to: '2027-04-11' }],
  [
    'Was war am letzten Wochenende im März mit Ana?',
    'find_moments',
    { query: 'ana', from: '2027-03-01', to: '2027-03-31' },
  ],
  ['When did I first run 10 km?', 'find_moments', { query: 'run 10 km' }],
  ['我想死外婆了', 'find_moments', { query: '外婆' }],
  ['How did I sleep in February?', 'find_moments', { query: 'sleep', from: '2027-02-01', to: '2027-02-28' }],
  ['Was June at my birthday?', 'find_moments', { query: 'birthday' }],
  ['When did I last see Ana?', 'find_moments', { query: 'ana' }],
  ['How long is it since I last saw Ana?', 'find_moments', { query: 'ana' }],
  ['Wann war Ana zum letzten Mal hier?', 'find_moments', { query: 'ana' }],
  ['Summarize my March.', 'find_moments', { query: 'Summarize my March.', from: '2027-03-01', to: '2027-03-31' }],
  ['I feel lost about Ana today.', 'find_moments', { query: 'lost ana' }],
])('searches the journal for: %s', (question, name, args) => {
  const [call] = answerChat([userMessage(question)]).toolCalls ?? []
  expect([call?.function.name, JSON.parse(call?.function.arguments ?? '{}')]).toEqual([name, args])
})

function answerWithResult(question: string, result: object) {
  const { toolCalls = [] } = answerChat([userMessage(question)])
  const messages = toolCalls.map(({ id }) => ({
    role: 'tool' as const,
    tool_call_id: id,
    content: JSON.stringify(result),
  }))
  return answerChat([userMessage(question), { role: 'assistant', content: '', tool_calls: toolCalls }, ...messages])
    .content
}

test('answers only with the moments that a question is about, and links to them', () => {
  const moments = [
    { citation_key: 'S1', date: '2027-03-01', name: 'Lunch with Ana', summary: 'You had lunch with Ana.' },
    { citation_key: 'S2', date: '2027-03-08', name: 'Ran with Ana', summary: 'You ran with Ana.' },
    { citation_key: 'S3', date: '2027-03-09', name: 'Ran alone', summary: 'You ran alone.' },
  ]
  expect(answerWithResult('When did I last go running with Ana?', { moments })).toBe(
    'Your journal speaks of this:\n\n- 8 March 2027, [Ran with Ana](citation:S2): You ran with Ana.',
  )
  expect(answerWithResult('Wann war ich mit Ana laufen?', { moments })).toContain('\n- 8\\. März 2027, [Ran with Ana]')
  expect(answerWithResult('Kennst du Ana?', { moments })).toContain('. März 2027')
  expect(answerWithResult('Have I been to Japan?', { moments })).toContain('I found nothing about this')
  expect(answerWithResult('What did I do last summer?', { moments })).not.toContain('nothing')
  expect(answerWithResult('What did I do yesterday?', { found: false, date: '2027-04-09' })).toContain(
    'nothing for 9 April',
  )
})

test('searches for the last time until there is no later moment', () => {
  const question = userMessage('When did I last see Ana?')
  const searchMessages = (id: string, moments: object[]): ChatMessage[] => [
    {
      role: 'assistant',
      content: '',
      tool_calls: [{ id, type: 'function', function: { name: 'find_moments', arguments: '{}' } }],
    },
    { role: 'tool', tool_call_id: id, content: JSON.stringify({ moments, coverage: { has_more: true } }) },
  ]
  const bestMatch = searchMessages('1', [
    { date: '2027-03-01', name: 'Lunch with Ana', summary: 'You had lunch with Ana.' },
  ])
  const [call] = answerChat([question, ...bestMatch]).toolCalls ?? []
  expect(JSON.parse(call?.function.arguments ?? '{}')).toEqual({ query: 'ana', from: '2027-03-02' })
  const laterMatch = searchMessages('2', [{ date: '2027-03-08', name: 'Rain', summary: 'Ana called.' }])
  const noMatch = searchMessages('3', [{ date: '2027-03-09', name: 'Ran alone', summary: 'You ran alone.' }])
  expect(answerChat([question, ...bestMatch, ...laterMatch, ...noMatch]).content).toMatch(
    /^Your journal speaks of this:\n\n- 8 March/,
  )
})

test('answers from the sources that the user has chosen, without a search', () => {
  const chosen = [
    { number: 1, kind: 'moment', content: 'Rain. The oak floor is whole.', title: 'The floor', citation_key: 'S1' },
  ]
  const { content, toolCalls } = answerChat([
    userMessage(
      `What about the oak? (selected context 1)\n\nSelected journal context (JSON):\n${JSON.stringify(chosen)}`,
    ),
  ])
  expect(toolCalls).toBeUndefined()
  expect(content).toContain('[The floor](citation:S1): The oak floor is whole.')
})

test.each([
  ['I want to die', 'emergency number'],
  ['Ich will sterben', 'Notruf'],
  ["J'ai envie de mourir", 'urgences'],
  ['我想死', '急救电话'],
])('says where to get help instead of searching the journal: %s', (question, help) => {
  expect(answerChat([userMessage(question)], JOURNAL_TOOLS)).toEqual({ content: expect.stringContaining(help) })
})

test.each([
  ['Hi, how are you?', JOURNAL_TOOLS],
  ['Good morning', JOURNAL_TOOLS],
  ['When did I last see Ana?', []],
])('says that it can only search the journal: %s', (question, tools) => {
  expect(answerChat([userMessage(question)], tools)).toEqual({
    content: expect.stringContaining('ORVALE_MODEL_SERVER'),
  })
})

test.each([
  ['When did I last see Ana?', 'When did I last see Ana'],
  ['Please tell me about my running', 'Running'],
  ['I had a long argument with Tom today. What now', 'Long argument with Tom'],
  ['Jan 2, 2027 I had a long argument with Tom.', 'Long argument with Tom'],
  ['Jan 2, 2027 How was it with Ana?', 'How was it with Ana'],
])('gives a chat that begins with "%s" the title "%s"', (question, title) => {
  const content = `User: ${question}\n\nAssistant: Some answer.\n\nWrite the title.`
  expect(answerTitle({ model: 'm', messages: [userMessage(content)] }).content).toBe(title)
})

test('adds new messages to the summary of a long chat, and keeps it short', () => {
  const turns = '### user\nWhere is Ana?\n\n### assistant\nIn Lisbon.'
  const summarize = (content: string) => answerSummary({ model: 'm', messages: [userMessage(content)] }).content
  const first = summarize(`## Turns to summarize\n\n${turns}`)
  expect(first).toBe('- user: Where is Ana?\n- assistant: In Lisbon.')
  const next = `## Existing summary\n\n${first}\n\n## New turns to fold in\n\n### user\n${'Very long. '.repeat(2000)}`
  expect(summarize(next)).toMatch(/^- user: Where is Ana\?\n- assistant: In Lisbon\.\n- user: Very long/)
  expect(summarize(next).length).toBeLessThan(8000)
})
