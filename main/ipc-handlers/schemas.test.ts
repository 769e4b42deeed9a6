/*
 * Checks the payload schemas against tables of examples, one table for valid payloads and one for
 * invalid ones. Each row names a schema and a payload, and one shared test function per table
 * parses it. Valid rows also check the parsed value, because some schemas change texts, and
 * invalid rows can name the message they expect. Many rows come in pairs on both sides of a limit,
 * so a limit that moves by one makes a row fail.
 */
import { describe, expect, test } from 'vitest'
import type { z } from 'zod'
import * as data from './database/schemas.ts'
import { reflectionContextMenuSchema } from './shell-schemas.ts'
import { gallerySaveSchema, galleryTargetSchema, synthesisPeriodSchema } from './synthesis-schemas.ts'

/**
 * The first "-4" in this UUID holds its version digit, so replacing it with "-0" gives an id of
 * version 0. The schemas must accept that, and would not if they used zod's stricter check for
 * UUIDs.
 */
const id = '0b0e6a3c-6f3c-4e0a-9d6f-0a2b4c6d8e0f'
/**
 * Must be one of the models offered for reflections. The invalid table uses another model's name
 * to show that not just any string passes.
 */
const model = 'kimi-k3-1-pro'
/**
 * December is the last valid month; the invalid table has months 00 and 13 on either side of the
 * valid ones.
 */
const period = { kind: 'month', key: '2024-12' }
const image = { momentId: id, attachmentId: id }
/**
 * Repeats the same item, not copies of it, which is enough for checks of a list's length.
 */
const many = <Item>(count: number, item: Item) => Array<Item>(count).fill(item)

/**
 * Builds a payload that is valid without changes. A row replaces only the field it is about, so an
 * invalid row can't fail because of some other field. The timestamp may end in "Z" or "+00:00" and
 * have three or six decimals, but an offset such as "+02:00" is refused.
 */
const gallerySave = (changes: object) => ({
  period,
  targetId: 't',
  expectedUpdatedAt: '2024-05-01T10:00:00.123Z',
  gallery: null,
  ...changes,
})

// Several rows sit exactly on a limit: 1 and 500 entries, 366 days, 12 images. The name of 64
// letters and 6 spaces has 70 characters as sent and passes only because its spaces are removed
// before the length check.
describe('valid payloads', () => {
  // The last item of a row is the expected result and is given only where parsing changes the
  // payload.
  test.each<[string, z.ZodType, unknown, unknown?]>([
    ['a day that does not exist', data.entryUpsertSchema, { entry_date: '2024-13-45', updated_at: null }],
    ['an emptied entry', data.entryUpsertSchema, { entry_date: '2024-01-05', content: null, updated_at: null }],
    ['the fewest entries to finish', data.finishOldestUnfinishedEntriesSchema, 1],
    ['the most entries to finish', data.finishOldestUnfinishedEntriesSchema, 500],
    ['a thread of any type', data.threadUpdateSchema, { type: 'PETS', summary: null }],
    ['an entry pin', data.pinTargetSchema, { type: 'entry', entryDate: '2024-01-05' }],
    ['a UUID of an unknown version', data.pinTargetSchema, { type: 'moment', id: id.replace('-4', '-0') }],
    ['an empty order of pins', data.pinnedReorderSchema, { orderedIds: [] }],
    [
      'a pasted name with line breaks',
      data.settingsUpdateSchema,
      { display_name: ' Ada\r\n\r\nLovelace ' },
      { display_name: 'Ada Lovelace' },
    ],
    [
      'a name that is short enough once trimmed',
      data.settingsUpdateSchema,
      { display_name: `${'a'.repeat(64)}      ` },
      { display_name: 'a'.repeat(64) },
    ],
    ['a cleared name', data.settingsUpdateSchema, { display_name: null }],
    ['the same language twice', data.settingsUpdateSchema, { spellchecker_languages: ['fr', 'fr'] }],
    [
      'the longest persona',
      data.reflectionPersonaCreateSchema,
      { name: ` ${'n'.repeat(80)} `, instructions: 'i'.repeat(12_000) },
      { name: 'n'.repeat(80), instructions: 'i'.repeat(12_000) },
    ],
    ['one day of reflections', data.journalReflectionsRangeSchema, { fromDate: '2024-01-01', toDate: '2024-01-01' }],
    ['366 days of reflections', data.journalReflectionsRangeSchema, { fromDate: '2024-01-01', toDate: '2025-01-01' }],
    ['a built-in persona', data.chatCreateSchema, { model, name: null, personaId: 'builtin:default', prompt: 'x' }],
    ['a message of one space', data.chatMessageAppendSchema, { chat_id: id, role: 'user', content: ' ' }],
    [
      'a prompt with spaces around it',
      data.entryReflectionCreateSchema,
      { entry_id: id, model, prompt: ' Why? ' },
      { entry_id: id, model, prompt: 'Why?' },
    ],
    ['December', synthesisPeriodSchema, period],
    [
      'the timestamp of a chapter that this device wrote',
      gallerySaveSchema,
      gallerySave({ gallery: { layout: 'auto', images: many(12, image) } }),
    ],
    [
      'the timestamp of a chapter that the backend wrote',
      gallerySaveSchema,
      gallerySave({ expectedUpdatedAt: '2024-05-01T10:00:00.123456+00:00' }),
    ],
  ])('%s', (_case, schema, payload, parsed = payload) => {
    // Without an expected result, the payload itself is expected, so these rows also prove that
    // parsing leaves the value as it was.
    expect(schema.parse(payload)).toEqual(parsed)
  })
})

// Many rows go one step beyond a limit that a valid row reaches: 501 entries, 65 letters in a
// name, 12,001 characters of instructions, 367 days, 13 images. Dates differ by schema: an entry's
// day is checked only for its form, but a range also needs days that exist, so 2024-02-30 is
// refused.
describe('invalid payloads', () => {
  // The last item is the expected message, given for checks that have a text of their own. The
  // other rows only need to fail.
  test.each<[string, z.ZodType, unknown, string?]>([
    [
      'a month of one digit',
      data.entryUpsertSchema,
      { entry_date: '2024-1-05', updated_at: null },
      'Expected YYYY-MM-DD',
    ],
    [
      'a day followed by a line break',
      data.entryUpsertSchema,
      { entry_date: '2024-01-05\n', updated_at: null },
      'Expected YYYY-MM-DD',
    ],
    ['an extra key', data.entryUpsertSchema, { entry_date: '2024-01-05', updated_at: null, id }],
    ['a text without the version that was edited', data.entryUpsertSchema, { entry_date: '2024-01-05', content: '[]' }],
    ['no entries to finish', data.finishOldestUnfinishedEntriesSchema, 0],
    ['too many entries to finish', data.finishOldestUnfinishedEntriesSchema, 501],
    ['a fraction of an entry', data.finishOldestUnfinishedEntriesSchema, 2.5],
    ['a number in a string', data.finishOldestUnfinishedEntriesSchema, '5'],
    ['an entry pin with an id', data.pinTargetSchema, { type: 'entry', id }],
    ['a pin whose id is not a UUID', data.pinTargetSchema, { type: 'moment', id: 'm1' }],
    ['a pin of an unknown type', data.pinTargetSchema, { type: 'chapter', id }],
    ['501 pins', data.pinnedReorderSchema, { orderedIds: many(501, id) }],
    ['a name that is too long', data.settingsUpdateSchema, { display_name: 'a'.repeat(65) }],
    ['an empty list of languages', data.settingsUpdateSchema, { spellchecker_languages: [] }],
    ['eleven languages', data.settingsUpdateSchema, { spellchecker_languages: many(11, 'fr') }],
    [
      'a language code in lower case',
      data.settingsUpdateSchema,
      { spellchecker_languages: ['en-us'] },
      'Unsupported spellchecker locale',
    ],
    ['a blank persona name', data.reflectionPersonaCreateSchema, { name: '  ', instructions: 'i' }],
    [
      'instructions that are too long',
      data.reflectionPersonaCreateSchema,
      { name: 'n', instructions: 'i'.repeat(12_001) },
    ],
    ['deleting a built-in persona', data.reflectionPersonaDeleteSchema, { id: 'builtin:default' }],
    [
      '367 days',
      data.journalReflectionsRangeSchema,
      { fromDate: '2024-01-01', toDate: '2025-01-02' },
      'Journal range must be ordered and at most one year',
    ],
    [
      'a range that ends before it begins',
      data.journalReflectionsRangeSchema,
      { fromDate: '2024-01-02', toDate: '2024-01-01' },
      'Journal range must be ordered and at most one year',
    ],
    [
      'a day that is not in the calendar',
      data.journalReflectionsRangeSchema,
      { fromDate: '2024-02-30', toDate: '2024-03-01' },
    ],
    ['a model that is not for reflections', data.chatCreateSchema, { model: 'gpt-oss-120b', prompt: 'x' }],
    ['a system message', data.chatMessageAppendSchema, { chat_id: id, role: 'system', content: 'x' }],
    ['an empty prompt', data.entryReflectionCreateSchema, { entry_id: id, model, prompt: ' \n' }],
    ['a menu without a reflection', reflectionContextMenuSchema, { reflectionId: '' }],
    ['month 00', synthesisPeriodSchema, { kind: 'month', key: '2024-00' }],
    ['month 13', synthesisPeriodSchema, { kind: 'month', key: '2024-13' }],
    ['a year', synthesisPeriodSchema, { kind: 'year', key: '2024-01' }],
    ['a section of only spaces', galleryTargetSchema, { period, targetId: '   ' }],
    ['13 images', gallerySaveSchema, gallerySave({ gallery: { layout: 'auto', images: many(13, image) } })],
    ['an unknown layout', gallerySaveSchema, gallerySave({ gallery: { layout: 'grid', images: [] } })],
    [
      'a timestamp that is not in UTC',
      gallerySaveSchema,
      gallerySave({ expectedUpdatedAt: '2024-05-01T10:00:00+02:00' }),
    ],
  ])('%s', (_case, schema, payload, message) => {
    // A valid payload has no error and gives an empty list here, which the next line then reports
    // as a failure.
    const issues = schema.safeParse(payload).error?.issues ?? []
    expect(issues).not.toEqual([])
    // Looks for the message among all issues, because one payload can break several rules at once.
    if (message) expect(issues.map((issue) => issue.message)).toContain(message)
  })
})
