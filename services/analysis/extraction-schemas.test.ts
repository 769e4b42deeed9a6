import { expect, test } from 'vitest'
import { validateExtractionDraft, validateExtractionResult, validateMomentQuotes } from './extraction-schemas.ts'

const moment = (fields: object = {}) => ({
  name: 'Piano lesson',
  summary: 'You played.',
  source_ranges: [{ first: 1, last: 1 }],
  ...fields,
})

test('what is too long is cut and put on one line, never refused', () => {
  const long = `Piano\n\u00a0 lesson ${'x'.repeat(82)}🎹 and more`
  const { moments } = validateExtractionDraft({ moments: [moment({ name: long, summary: `${'a '.repeat(200)}` })] })
  expect(moments[0]?.name).toBe(`Piano lesson ${'x'.repeat(82)}`) // the emoji would have been cut in two
  expect(moments[0]?.summary).toBe('a '.repeat(180).trim())
})

test.each([
  ['a range from 0', { source_ranges: [{ first: 0, last: 1 }] }],
  ['no range', { source_ranges: [] }],
  ['a description', { description: 'x' }],
])('a moment with %s is refused', (_case, fields) => {
  expect(() => validateExtractionDraft({ moments: [moment(fields)] })).toThrow()
})

const result = (core: object, more: object = {}) => ({
  moments: [],
  curation: { new_threads: [], relations: [], renames: [] },
  historical_links: [],
  core: { entry_content: '', summary_updates: [], ...core },
  ...more,
})

test('a profile is trimmed, and neither empty nor too long', () => {
  const update = (summary: string | null) => ({ summary_updates: [{ thread_ref: 'T', summary }] })
  const read = (summary: string | null) =>
    validateExtractionResult(result({ ...update(summary), later: 1 })).core?.summary_updates[0]?.summary
  expect(read(' Marta ')).toBe('Marta')
  expect(read(null)).toBeNull()
  expect(() => read('  ')).toThrow()
  expect(read(' word'.repeat(500))).toHaveLength(2499)
  expect(() => read(' word'.repeat(501))).toThrow('Thread profile exceeds 500 tokens')
  expect(() => validateExtractionResult(result({}, { later: 1 }))).toThrow()
})

test('quotes stand in the text, each once, and three at most', () => {
  const text = 'One. Two. Three. Four. One.'
  expect(validateMomentQuotes(text, [' One. ', 'One.', 'Five.', ''])).toEqual(['One.'])
  expect(validateMomentQuotes(text, ['Four.', 'Two.', 'Three.', 'One.'])).toEqual(['Four.', 'Two.', 'Three.'])
  expect(validateMomentQuotes('Did 3\\*10 and 4\\*12.', ['Did 3*10 and'])).toEqual(['Did 3\\*10 and'])
})
