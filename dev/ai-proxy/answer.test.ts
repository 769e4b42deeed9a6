import { expect, test } from 'vitest'
import { z } from 'zod'
import { ExtractionDraftOutputSchema, ThreadUpdateBatchResultSchema } from '#services/analysis/extraction-schemas.ts'
import { answerByRules } from './answer.ts'
import { isCompletion } from './completions.ts'
import { identifyRequest, type Kind, type RequestBody } from './kinds.ts'

const DECISIONS = '/v1/decisions'
const CHATS = '/v1/chat/completions'

const decide = (input: unknown, name: string) => ({
  input: typeof input === 'string' ? input : JSON.stringify(input),
  questions: [{ name, type: 'predicate', instructions: '' }],
})
const write = (name: string, content: unknown) => ({
  messages: [{ role: 'user', content: typeof content === 'string' ? content : JSON.stringify(content) }],
  response_format: { type: 'json_schema', json_schema: { name, schema: {}, strict: true } },
})
const chat = (content: string, more: object = {}) => ({ messages: [{ role: 'user', content }], ...more })
const tool = (name: string) => ({ type: 'function', function: { name, parameters: {} } })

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
const profiles = [
  { thread_key: 'T1', thread: { name: 'Rain', type: 'INTEREST', current_summary: '' }, new_moments: [] },
]

const REQUESTS: [Kind, string, object, z.ZodType?][] = [
  ['eligibility', DECISIONS, decide('Rain again.', 'eligible')],
  ['linking', DECISIONS, decide({ existing_threads: [], moment }, 'T65')],
  ['moment', DECISIONS, decide(moment, 'emotion_joy')],
  ['relations', DECISIONS, decide({ moment, threads: [] }, 'T1_beginning')],
  ['embeddings', '/v1/embeddings', { input: ['search_query: rain', 'search_query: '] }],
  [
    'entry_extraction',
    CHATS,
    write('entry_extraction', '# Entry\n\n{"id":1,"text":"Rain."}'),
    ExtractionDraftOutputSchema,
  ],
  [
    'thread_update',
    CHATS,
    write('thread_update', `# Threads\n\n${JSON.stringify(profiles)}`),
    ThreadUpdateBatchResultSchema,
  ],
  [
    'independent_moment_enrichment',
    CHATS,
    write('independent_moment_enrichment', { ...moment, scope: 'all', allowed_annotations: [] }),
  ],
  ['independent_image_analysis', CHATS, write('independent_image_analysis', { moments: [], threads: [] })],
  [
    'chapter_document_v1',
    CHATS,
    write('chapter_document_v1', `The month.\n\n<synthesis_sources>\n${JSON.stringify(month)}\n</synthesis_sources>`),
  ],
  [
    'investigation',
    CHATS,
    chat('{"existing_threads":[],"current_moments":[]}', { tools: [tool('get_moment'), tool('submit_thread_plan')] }),
  ],
  ['reply', CHATS, chat('User: is what I call Ana.', { stream: true, tools: [tool('find_moments')] })],
  ['summary', CHATS, chat('## Turns to summarize\n\n### user\nRain?')],
  ['title', CHATS, chat('User: Rain?\n\nAssistant: Yes.\n\nThe title, please.')],
]

test.each(REQUESTS)(
  '%s is known by its request, and answered the same twice',
  (kind, path, request, schema = z.unknown()) => {
    const body = { model: 'm', ...request } as RequestBody
    expect(identifyRequest(path, body)).toBe(kind)
    const answer = answerByRules(kind, body)
    expect(answerByRules(kind, structuredClone(body))).toEqual(answer)
    if (isCompletion(answer) && 'response_format' in body) schema.parse(JSON.parse(answer.content))
  },
)
