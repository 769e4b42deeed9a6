/*
 * Checks both ends of a structured request: which schemas may be sent, and which responses are
 * turned down. The schema cases start from a valid schema and mostly break one rule each. The
 * response cases run `validateStructuredOutput` on a hand-made response, then inspect the error,
 * its diagnostics and the log together, because none of them may repeat what the model wrote.
 */
import { expect, test, vi } from 'vitest'
import { z } from 'zod'
import { configureLogger } from '../logging/logger.ts'
import { getAiErrorDiagnostics } from './diagnostics.ts'
import { prepareStructuredOutputSchema } from './output-schema.ts'
import { stripMarkdownFences, validateStructuredOutput } from './structured-output.ts'

// Errors have to reach the console, because the last test counts the calls of `console.error`.
configureLogger({ consoleLevel: 'error', fileLogging: false })

/**
 * Builds a schema that keeps the strict rules: every field is required and no others are allowed.
 * `otherKeywords` is spread last, so a case can override one of these rules.
 */
const objectSchema = (properties: Record<string, unknown>, otherKeywords: object = {}) => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
  additionalProperties: false,
  ...otherKeywords,
})
/**
 * The root counts as a level: `nestedSchema(2)` is an object whose field `inner` holds an empty
 * object. `levels` must be at least 1, or the recursion doesn't end.
 */
const nestedSchema = (levels: number): object =>
  levels === 1 ? objectSchema({}) : objectSchema({ inner: nestedSchema(levels - 1) })
const stringSchema = { type: 'string' }
/**
 * Padding keeps the values distinct while fixing their length: `enumValues(2, 3)` gives '000' and
 * '001'.
 */
const enumValues = (count: number, length: number) =>
  Array.from({ length: count }, (_, index) => String(index).padStart(length, '0'))

test('removes keywords from a schema that the AI service does not know', () => {
  const schema = z.strictObject({ name: z.string().min(1).max(9).nullable(), kind: z.enum(['a', 'b']).default('a') })
  // The length limits and the default are gone, while `anyOf` and `enum` stay. A field with a
  // default is still required.
  expect(prepareStructuredOutputSchema(z.toJSONSchema(schema, { target: 'draft-7' }))).toEqual(
    objectSchema({ name: { anyOf: [stringSchema, { type: 'null' }] }, kind: { type: 'string', enum: ['a', 'b'] } }),
  )
})

// The last column is part of the expected error, or null if the schema must come back unchanged.
// The character limit applies only above 250 values: 250 of 80 characters make 20,000 and pass,
// but 251 of 60 make 15,060 and fail. The limit of 1,000 values is for the whole schema, as 600
// and 401 are in different fields.
test.each([
  ['ten levels', nestedSchema(10), null],
  ['eleven levels', nestedSchema(11), 'exceeds 10 object levels at $.properties.inner'],
  ['an array as its root', { type: 'array', items: stringSchema }, 'root must be an object and must not use anyOf'],
  ['a root that may be null', objectSchema({}, { type: ['object', 'null'] }), 'root must be an object'],
  [
    'an unsupported keyword at a lower level',
    objectSchema({ a: { type: 'array', items: { allOf: [] } } }),
    '$.properties.a.items.allOf',
  ],
  [
    'an unknown keyword',
    objectSchema({ a: { ...stringSchema, title: 'x' } }),
    'unsupported keyword $.properties.a.title',
  ],
  [
    'an optional field',
    objectSchema({ a: stringSchema }, { required: [] }),
    'Every structured output field must be required at $',
  ],
  [
    'additional properties',
    objectSchema({}, { additionalProperties: true }),
    'must set additionalProperties to false at $',
  ],
  [
    'an array without an item type',
    objectSchema({ a: { type: 'array' } }),
    'node must be an object at $.properties.a.items',
  ],
  ['250 long enum values', objectSchema({ a: { enum: enumValues(250, 80) } }), null],
  [
    '251 long enum values',
    objectSchema({ a: { enum: enumValues(251, 60) } }),
    'enum at $.properties.a.enum exceeds 15000 characters',
  ],
  [
    'more than 1000 enum values',
    objectSchema({ a: { enum: enumValues(600, 3) }, b: { enum: enumValues(401, 3) } }),
    'exceeds 1000 enum values',
  ],
])('checks a schema with %s', (_case, schema, message) => {
  if (message) expect(() => prepareStructuredOutputSchema(schema)).toThrow(message)
  else expect(prepareStructuredOutputSchema(schema)).toEqual(schema)
})

// A missing closing fence is tolerated, but a fence after other text is left alone, because only
// one at the very start counts.
test.each([
  ['```json\n{"a":1}\n```', '{"a":1}'],
  ['  {"a":1}\n', '{"a":1}'],
  ['```\n{"a":1}', '{"a":1}'],
  ['Here: ```{}```', 'Here: ```{}```'],
])('removes the code fence from %o', (content, json) => {
  expect(stripMarkdownFences(content)).toBe(json)
})

/**
 * The JSON case below expects the length of this text, 20 characters, in its message.
 */
const SECRET = 'I never told anybody'

// Each response fails for one reason only. The refusal comes with content, so it must be checked
// first, and the incomplete answer is valid JSON that matches the schema, so only its
// `finish_reason` gives it away.
test.each([
  ['without a choice', [], 'LLM did not return a completion choice'],
  [
    'with a refusal',
    [{ message: { content: '{}', refusal: 'no' }, finish_reason: 'stop' }],
    'LLM refused structured output',
  ],
  [
    'without content',
    [{ message: { content: '' }, finish_reason: 'stop' }],
    'LLM did not return structured output content',
  ],
  [
    'that is incomplete',
    [{ message: { content: '{"name":"abc"}' }, finish_reason: 'length' }],
    'Incomplete structured output',
  ],
  [
    'that is not JSON',
    [{ message: { content: SECRET }, finish_reason: 'stop' }],
    'as JSON (20 characters; response_id=c1 model=missing',
  ],
  [
    'with a name that is too short',
    [{ message: { content: '{"name":"a"}' }, finish_reason: 'stop' }],
    'the thing schema',
  ],
  [
    'with an additional field',
    [{ message: { content: `{"name":"abc","x":"${SECRET}"}` }, finish_reason: 'stop' }],
    '1 validation issues',
  ],
])('rejects a response %s, and quotes none of it in the log', (_case, choices, message) => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const outputSchema = z.strictObject({ name: z.string().min(2) })
  const check = () => validateStructuredOutput({ outputSchema, response: { id: 'c1', choices }, schemaName: 'thing' })
  // Stays undefined if nothing is thrown, and then the message check fails.
  let error: unknown
  try {
    check()
  } catch (thrown) {
    error = thrown
  }
  expect(String(error)).toContain(message)
  expect(getAiErrorDiagnostics(error).failurePhase).toBe('output_validation')
  expect(logged).toHaveBeenCalledTimes(1)
  // The cause is included because it keeps the original parsing or schema error, which could quote
  // the response even if the outer message doesn't.
  expect(String(logged.mock.calls) + String(error) + String((error as Error).cause)).not.toContain(SECRET)
  // The next case expects exactly one call, so it needs a fresh spy.
  logged.mockRestore()
})
