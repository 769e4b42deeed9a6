import { expect, test } from 'vitest'
import { z } from 'zod'
import { ExtractionDraftOutputSchema, ThreadUpdateBatchResultSchema } from '#services/analysis/extraction-schemas.ts'
import { answerByRules } from './answer.ts'
import { isCompletion } from './completions.ts'
import { getRequestKind, type RequestBody, type RequestKind } from './requests.ts'

const DECISIONS = '/v1/decisions'
const CHAT_PATH = '/v1/chat/completions'

const decisionRequest = (input: unknown, name: string) => ({
  input: typeof input === 'string' ? input : JSON.stringify(input),
  questions: [{ name, type: 'predicate', instructions: '' }],
})
const jsonRequest = (name: string, content: unknown) => ({
  messages: [{ role: 'user', content: typeof content === 'string' ? content : JSON.stringify(content) }],
  response_format: { type: 'json_schema', json_schema: { name, schema: {}, strict: true } },
})
const chatRequest = (content: string, otherFields: object = {}) => ({
  messages: [{ role: 'user', content }],
  ...otherFields,
})
const createTool = (name: string) => ({ type: 'function', function: { name, parameters: {} } })

const moment = {
  name: 'Rain',
  summary: 'It rained.',
  content: 'It rained, and I was happy.',
  description: 'It rained.',
}
const month = {
  statistics: { total_moments: 1, active_days: 1 },
  moments: [{ ...moment, citation_key: 'S1', date: '2027-01-04', images: [] }],
  threads: [],
}
const threadUpdates = [
  { thread_key: 'T1', thread: { name: 'Rain', type: 'INTEREST', current_summary: '' }, new_moments: [] },
]

const REQUESTS: [RequestKind, string, object, z.ZodType?][] = [
  ['eligibility', DECISIONS, decisionRequest('Rain again.', 'eligible')],
  ['linking', DECISIONS, decisionRequest({ existing_threads: [], moment }, 'T65')],
  ['moment', DECISIONS, decisionRequest(moment, 'emotion_joy')],
  ['relations', DECISIONS, decisionRequest({ moment, threads: [] }, 'T1_beginning')],
  ['embeddings', '/v1/embeddings', { input: ['search_query: rain', 'search_query: '] }],
  [
    'entry_extraction',
    CHAT_PATH,
    jsonRequest('entry_extraction', '# Entry\n\n{"id":1,"text":"Rain."}'),
    ExtractionDraftOutputSchema,
  ],
  [
    'thread_update',
    CHAT_PATH,
    jsonRequest('thread_update', `# Threads\n\n${JSON.stringify(threadUpdates)}`),
    ThreadUpdateBatchResultSchema,
  ],
  [
    'independent_moment_enrichment',
    CHAT_PATH,
    jsonRequest('independent_moment_enrichment', { ...moment, scope: 'all', allowed_annotations: [] }),
  ],
  ['independent_image_analysis', CHAT_PATH, jsonRequest('independent_image_analysis', { moments: [], threads: [] })],
  [
    'chapter_document_v1',
    CHAT_PATH,
    jsonRequest(
      'chapter_document_v1',
      `The month.\n\n<synthesis_sources>\n${JSON.stringify(month)}\n</synthesis_sources>`,
    ),
  ],
  [
    'investigation',
    CHAT_PATH,
    chatRequest('{"existing_threads":[],"current_moments":[]}', {
      tools: [createTool('get_moment'), createTool('submit_thread_plan')],
    }),
  ],
  ['reply', CHAT_PATH, chatRequest('User: is what I call Ana.', { stream: true, tools: [createTool('find_moments')] })],
  ['summary', CHAT_PATH, chatRequest('## Turns to summarize\n\n### user\nRain?')],
  ['title', CHAT_PATH, chatRequest('User: Rain?\n\nAssistant: Yes.\n\nThe title, please.')],
]

test.each(REQUESTS)(
  'recognises a request for %s, and always gives it the same answer',
  (kind, path, request, schema = z.unknown()) => {
    const body = { model: 'm', ...request } as RequestBody
    expect(getRequestKind(path, body)).toBe(kind)
    const answer = answerByRules(kind, body)
    expect(answerByRules(kind, structuredClone(body))).toEqual(answer)
    if (isCompletion(answer) && 'response_format' in body) schema.parse(JSON.parse(answer.content))
  },
)
