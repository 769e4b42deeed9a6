import { expect, test } from 'vitest'
import { validateExtractionDraft, validateExtractionResult, validateMomentQuotes } from './extraction-schemas.ts'

const createMoment = (fields: object = {}) => ({
  name: 'Piano lesson',
  summary: 'You played.',
  source_ranges: [{ first: 1, last: 1 }],
  ...fields,
})

test('shortens names and summaries that are too long, and removes their line breaks', () => {
  const long = `Piano\n\u00a0 lesson ${'x'.repeat(82)}🎹 and more`
  const { moments } = validateExtractionDraft({
    moments: [createMoment({ name: long, summary: `${'a '.repeat(200)}` })],
  })
  // the emoji has two UTF-16 units, and only one would have fitted
  expect(moments[0]?.name).toBe(`Piano lesson ${'x'.repeat(82)}`)
  expect(moments[0]?.summary).toBe('a '.repeat(180).trim())
})

test.each([
  ['a range from 0', { source_ranges: [{ first: 0, last: 1 }] }],
  ['no range', { source_ranges: [] }],
  ['a description', { description: 'x' }],
])('rejects a moment with %s', (_case, fields) => {
  expect(() => validateExtractionDraft({ moments: [createMoment(fields)] })).toThrow()
})

const createResult = (core: object, more: object = {}) => ({
  moments: [],
  curation: { new_threads: [], relations: [], renames: [] },
  historical_links: [],
  core: { entry_content: '', summary_updates: [], ...core },
  ...more,
})

test('trims thread profiles, and rejects empty ones and those that are too long', () => {
  const update = (summary: string | null) => ({ summary_updates: [{ thread_ref: 'T', summary }] })
  const readSummary = (summary: string | null) =>
    validateExtractionResult(createResult({ ...update(summary), later: 1 })).core?.summary_updates[0]?.summary
  expect(readSummary(' Marta ')).toBe('Marta')
  expect(readSummary(null)).toBeNull()
  expect(() => readSummary('  ')).toThrow()
  expect(readSummary(' word'.repeat(500))).toHaveLength(2499)
  expect(() => readSummary(' word'.repeat(501))).toThrow('Thread profile exceeds 500 tokens')
  expect(() => validateExtractionResult(createResult({}, { later: 1 }))).toThrow()
})

test('keeps up to three different quotes that occur in the text', () => {
  const text = 'One. Two. Three. Four. One.'
  expect(validateMomentQuotes(text, [' One. ', 'One.', 'Five.', ''])).toEqual(['One.'])
  expect(validateMomentQuotes(text, ['Four.', 'Two.', 'Three.', 'One.'])).toEqual(['Four.', 'Two.', 'Three.'])
  expect(validateMomentQuotes('Did 3\\*10 and 4\\*12.', ['Did 3*10 and'])).toEqual(['Did 3\\*10 and'])
})
