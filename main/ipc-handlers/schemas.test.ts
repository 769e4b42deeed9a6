import { describe, expect, test } from 'vitest'
import type { z } from 'zod'
import * as data from './database/schemas.ts'
import { reflectionContextMenuSchema } from './shell-schemas.ts'
import { gallerySaveSchema, galleryTargetSchema, synthesisPeriodSchema } from './synthesis-schemas.ts'

const id = '0b0e6a3c-6f3c-4e0a-9d6f-0a2b4c6d8e0f'
const model = 'kimi-k3-1-pro'
const period = { kind: 'month', key: '2024-12' }
const image = { momentId: id, attachmentId: id }
const many = <Item>(count: number, item: Item) => Array<Item>(count).fill(item)

const gallerySave = (changes: object) => ({
  period,
  targetId: 't',
  expectedUpdatedAt: '2024-05-01T10:00:00.123Z',
  gallery: null,
  ...changes,
})

describe('payloads that are accepted', () => {
  test.each<[string, z.ZodType, unknown, unknown?]>([
    ['a day by its form alone', data.entryUpsertSchema, { entry_date: '2024-13-45', updated_at: null }],
    ['an emptied entry', data.entryUpsertSchema, { entry_date: '2024-01-05', content: null, updated_at: null }],
    ['the fewest entries to finish', data.finishOldestUnfinishedEntriesSchema, 1],
    ['the most entries to finish', data.finishOldestUnfinishedEntriesSchema, 500],
    ['a thread of any type', data.threadUpdateSchema, { type: 'PETS', summary: null }],
    ['an entry pin', data.pinTargetSchema, { type: 'entry', entryDate: '2024-01-05' }],
    ['an id that no version rule fits', data.pinTargetSchema, { type: 'moment', id: id.replace('-4', '-0') }],
    ['no pins to order', data.pinnedReorderSchema, { orderedIds: [] }],
    [
      'a pasted name',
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
    ['a language twice', data.settingsUpdateSchema, { spellchecker_languages: ['fr', 'fr'] }],
    [
      'the longest persona',
      data.reflectionPersonaCreateSchema,
      { name: ` ${'n'.repeat(80)} `, instructions: 'i'.repeat(12_000) },
      { name: 'n'.repeat(80), instructions: 'i'.repeat(12_000) },
    ],
    ['one day of reflections', data.journalReflectionsRangeSchema, { fromDate: '2024-01-01', toDate: '2024-01-01' }],
    ['366 days of reflections', data.journalReflectionsRangeSchema, { fromDate: '2024-01-01', toDate: '2025-01-01' }],
    ['a built-in persona', data.chatCreateSchema, { model, name: null, personaId: 'builtin:default', prompt: 'x' }],
    ['a message of one blank', data.chatMessageAppendSchema, { chat_id: id, role: 'user', content: ' ' }],
    [
      'a padded prompt',
      data.entryReflectionCreateSchema,
      { entry_id: id, model, prompt: ' Why? ' },
      { entry_id: id, model, prompt: 'Why?' },
    ],
    ['December', synthesisPeriodSchema, period],
    [
      'a chapter as written here',
      gallerySaveSchema,
      gallerySave({ gallery: { layout: 'auto', images: many(12, image) } }),
    ],
    [
      'a chapter as the backend dates it',
      gallerySaveSchema,
      gallerySave({ expectedUpdatedAt: '2024-05-01T10:00:00.123456+00:00' }),
    ],
  ])('%s', (_case, schema, payload, parsed = payload) => {
    expect(schema.parse(payload)).toEqual(parsed)
  })
})

describe('payloads that are refused', () => {
  test.each<[string, z.ZodType, unknown, string?]>([
    ['a short month', data.entryUpsertSchema, { entry_date: '2024-1-05', updated_at: null }, 'Expected YYYY-MM-DD'],
    [
      'a day with something behind it',
      data.entryUpsertSchema,
      { entry_date: '2024-01-05\n', updated_at: null },
      'Expected YYYY-MM-DD',
    ],
    ['an extra key', data.entryUpsertSchema, { entry_date: '2024-01-05', updated_at: null, id }],
    ['a text that grew from nothing known', data.entryUpsertSchema, { entry_date: '2024-01-05', content: '[]' }],
    ['no entries to finish', data.finishOldestUnfinishedEntriesSchema, 0],
    ['too many entries to finish', data.finishOldestUnfinishedEntriesSchema, 501],
    ['half an entry', data.finishOldestUnfinishedEntriesSchema, 2.5],
    ['a number as text', data.finishOldestUnfinishedEntriesSchema, '5'],
    ['an entry pin with an id', data.pinTargetSchema, { type: 'entry', id }],
    ['a pin without a proper id', data.pinTargetSchema, { type: 'moment', id: 'm1' }],
    ['a pin of another kind', data.pinTargetSchema, { type: 'chapter', id }],
    ['501 pins', data.pinnedReorderSchema, { orderedIds: many(501, id) }],
    ['a long name', data.settingsUpdateSchema, { display_name: 'a'.repeat(65) }],
    ['no language', data.settingsUpdateSchema, { spellchecker_languages: [] }],
    ['eleven languages', data.settingsUpdateSchema, { spellchecker_languages: many(11, 'fr') }],
    [
      'a language in other letters',
      data.settingsUpdateSchema,
      { spellchecker_languages: ['en-us'] },
      'Unsupported spellchecker locale',
    ],
    ['a blank persona name', data.reflectionPersonaCreateSchema, { name: '  ', instructions: 'i' }],
    ['long instructions', data.reflectionPersonaCreateSchema, { name: 'n', instructions: 'i'.repeat(12_001) }],
    ['a built-in persona as one to change', data.reflectionPersonaDeleteSchema, { id: 'builtin:default' }],
    [
      '367 days',
      data.journalReflectionsRangeSchema,
      { fromDate: '2024-01-01', toDate: '2025-01-02' },
      'Journal range must be ordered and at most one year',
    ],
    [
      'a range backwards',
      data.journalReflectionsRangeSchema,
      { fromDate: '2024-01-02', toDate: '2024-01-01' },
      'Journal range must be ordered and at most one year',
    ],
    [
      'a day that is not in the calendar',
      data.journalReflectionsRangeSchema,
      { fromDate: '2024-02-30', toDate: '2024-03-01' },
    ],
    ['a model that reflections do not use', data.chatCreateSchema, { model: 'gpt-oss-120b', prompt: 'x' }],
    ['a system message', data.chatMessageAppendSchema, { chat_id: id, role: 'system', content: 'x' }],
    ['an empty prompt', data.entryReflectionCreateSchema, { entry_id: id, model, prompt: ' \n' }],
    ['a menu for no reflection', reflectionContextMenuSchema, { reflectionId: '' }],
    ['month 00', synthesisPeriodSchema, { kind: 'month', key: '2024-00' }],
    ['month 13', synthesisPeriodSchema, { kind: 'month', key: '2024-13' }],
    ['a year', synthesisPeriodSchema, { kind: 'year', key: '2024-01' }],
    ['a blank section', galleryTargetSchema, { period, targetId: '   ' }],
    ['13 images', gallerySaveSchema, gallerySave({ gallery: { layout: 'auto', images: many(13, image) } })],
    ['an unknown layout', gallerySaveSchema, gallerySave({ gallery: { layout: 'grid', images: [] } })],
    ['a local time', gallerySaveSchema, gallerySave({ expectedUpdatedAt: '2024-05-01T10:00:00+02:00' })],
  ])('%s', (_case, schema, payload, message) => {
    const issues = schema.safeParse(payload).error?.issues ?? []
    expect(issues).not.toEqual([])
    if (message) expect(issues.map((issue) => issue.message)).toContain(message)
  })
})
