import { describe, expect, test } from 'vitest'
import { parseStoredChapterDocument } from './chapter-document.ts'

const PERIOD = { kind: 'month', key: '2024-02' } as const
const item = (date: string) => ({ date, title: 'A day', text: 'It rained.', sourceKey: 'S1' })
const timeline = (...dates: string[]) => ({ items: dates.map(item) })
const counted = { kind: 'entry_count', value: '4', label: 'With Ana', sourceKey: 'S1', evidence: null }
const scene = { type: 'narrative', title: 'Rain', paragraphs: ['It rained.'], pullQuote: null, timeline: null }
const chapter = (...scenes: object[]) => ({ version: 1, title: ' February ', summary: 'Rain.', scenes })

const read = (value: unknown) => parseStoredChapterDocument(JSON.stringify(value), PERIOD)

test('a chapter is read with its texts trimmed, also one from before there were figures', () => {
  expect(read(chapter(scene))).toEqual({ ...chapter(scene), title: 'February' })
  const full = { ...scene, timeline: timeline('2024-02-01', '2024-02-01', '2024-02-29'), figures: null }
  expect(read(chapter(full, { ...scene, figures: { items: [counted] } }))).not.toBeNull()
})

describe('what is no chapter of this month is none', () => {
  const { pullQuote, ...unquoted } = scene
  const withFigure = (figure: object) => ({ ...scene, figures: { items: [{ ...counted, ...figure }] } })
  const told = { ...scene, timeline: timeline('2024-02-01', '2024-02-02', '2024-02-03') }
  test.each([
    [
      'a day that the calendar lacks',
      chapter({ ...scene, timeline: timeline('2024-02-01', '2024-02-02', '2024-02-30') }),
    ],
    ['a day of the next month', chapter({ ...scene, timeline: timeline('2024-02-01', '2024-02-02', '2024-03-01') })],
    ['days out of order', chapter({ ...scene, timeline: timeline('2024-02-02', '2024-02-01', '2024-02-03') })],
    ['two timelines', chapter(told, told)],
    ['a quotation beside a timeline', chapter({ ...told, pullQuote: 'Rain!' })],
    ['a missing field', chapter(unquoted)],
    ['an unknown field', chapter({ ...scene, mood: 'grey' })],
    ['a blank quotation', chapter({ ...scene, pullQuote: '  ' })],
    ['a count that starts with 0', chapter(withFigure({ value: '05' }))],
    ['a report without a number', chapter(withFigure({ kind: 'reported', value: 'many', evidence: 'Many.' }))],
    ['Markdown of an older form', '# February'],
  ])('%s', (_fault, document) => expect(read(document)).toBeNull())
})
