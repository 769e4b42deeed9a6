import { expect, test, vi } from 'vitest'
import { z } from 'zod'
import { configureLogger } from '../logging/logger.ts'
import { getAiErrorDiagnostics } from './diagnostics.ts'
import { prepareStructuredOutputSchema } from './output-schema.ts'
import { stripMarkdownFences, validateStructuredOutput } from './structured-output.ts'

configureLogger({ consoleLevel: 'error', fileLogging: false })

const object = (properties: Record<string, unknown>, more: object = {}) => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
  additionalProperties: false,
  ...more,
})
const nested = (levels: number): object => (levels === 1 ? object({}) : object({ inner: nested(levels - 1) }))
const text = { type: 'string' }
const values = (count: number, length: number) =>
  Array.from({ length: count }, (_, index) => String(index).padStart(length, '0'))

test('a form is sent without what the service does not know', () => {
  const schema = z.strictObject({ name: z.string().min(1).max(9).nullable(), kind: z.enum(['a', 'b']).default('a') })
  expect(prepareStructuredOutputSchema(z.toJSONSchema(schema, { target: 'draft-7' }))).toEqual(
    object({ name: { anyOf: [text, { type: 'null' }] }, kind: { type: 'string', enum: ['a', 'b'] } }),
  )
})

test.each([
  ['ten levels', nested(10), null],
  ['eleven levels', nested(11), 'exceeds 10 object levels at $.properties.inner'],
  ['a list as its root', { type: 'array', items: text }, 'root must be an object and must not use anyOf'],
  ['a root that may be null', object({}, { type: ['object', 'null'] }), 'root must be an object'],
  ['a keyword deep inside', object({ a: { type: 'array', items: { allOf: [] } } }), '$.properties.a.items.allOf'],
  ['an unknown keyword', object({ a: { ...text, title: 'x' } }), 'unsupported keyword $.properties.a.title'],
  ['an optional field', object({ a: text }, { required: [] }), 'Every structured output field must be required at $'],
  ['room for other fields', object({}, { additionalProperties: true }), 'must set additionalProperties to false at $'],
  ['a list of anything', object({ a: { type: 'array' } }), 'node must be an object at $.properties.a.items'],
  ['250 long values', object({ a: { enum: values(250, 80) } }), null],
  ['251 long values', object({ a: { enum: values(251, 60) } }), 'enum at $.properties.a.enum exceeds 15000 characters'],
  ['too many values', object({ a: { enum: values(600, 3) }, b: { enum: values(401, 3) } }), 'exceeds 1000 enum values'],
])('a form with %s', (_case, schema, message) => {
  if (message) expect(() => prepareStructuredOutputSchema(schema)).toThrow(message)
  else expect(prepareStructuredOutputSchema(schema)).toEqual(schema)
})

test.each([
  ['```json\n{"a":1}\n```', '{"a":1}'],
  ['  {"a":1}\n', '{"a":1}'],
  ['```\n{"a":1}', '{"a":1}'],
  ['Here: ```{}```', 'Here: ```{}```'],
])('%o holds %o', (answer, json) => {
  expect(stripMarkdownFences(answer)).toBe(json)
})

const SECRET = 'I never told anybody'

test.each([
  ['no choice', [], 'LLM did not return a completion choice'],
  [
    'a refusal',
    [{ message: { content: '{}', refusal: 'no' }, finish_reason: 'stop' }],
    'LLM refused structured output',
  ],
  ['silence', [{ message: { content: '' }, finish_reason: 'stop' }], 'LLM did not return structured output content'],
  [
    'half an answer',
    [{ message: { content: '{"name":"abc"}' }, finish_reason: 'length' }],
    'Incomplete structured output',
  ],
  [
    'prose',
    [{ message: { content: SECRET }, finish_reason: 'stop' }],
    'as JSON (20 characters; response_id=c1 model=missing',
  ],
  ['a short name', [{ message: { content: '{"name":"a"}' }, finish_reason: 'stop' }], 'the thing schema'],
  [
    'another field',
    [{ message: { content: `{"name":"abc","x":"${SECRET}"}` }, finish_reason: 'stop' }],
    '1 validation issues',
  ],
])('%s can not be used, and the log quotes none of it', (_case, choices, message) => {
  const written = vi.spyOn(console, 'error').mockImplementation(() => {})
  const outputSchema = z.strictObject({ name: z.string().min(2) })
  const check = () => validateStructuredOutput({ outputSchema, response: { id: 'c1', choices }, schemaName: 'thing' })
  let error: unknown
  try {
    check()
  } catch (thrown) {
    error = thrown
  }
  expect(String(error)).toContain(message)
  expect(getAiErrorDiagnostics(error).failurePhase).toBe('output_validation')
  expect(written).toHaveBeenCalledTimes(1)
  expect(String(written.mock.calls) + String(error) + String((error as Error).cause)).not.toContain(SECRET)
  written.mockRestore()
})
