/*
 * Checks which stored chapters are accepted and which are rejected with null. Small builders make
 * a valid chapter, and each rejected case breaks one rule of it. Everything is serialized first,
 * because the parser takes the stored text.
 */
import { describe, expect, test } from 'vitest'
import { parseStoredChapterDocument } from './chapter-document.ts'

/**
 * This February has 29 days. "2024-02-30" fits the date pattern and the month prefix, so only the
 * calendar check can reject it.
 */
const PERIOD = { kind: 'month', key: '2024-02' } as const
const timelineItem = (date: string) => ({ date, title: 'A day', text: 'It rained.', sourceKey: 'S1' })
const timeline = (...dates: string[]) => ({ items: dates.map(timelineItem) })
const entryCount = { kind: 'entry_count', value: '4', label: 'With Ana', sourceKey: 'S1', evidence: null }
const scene = { type: 'narrative', title: 'Rain', paragraphs: ['It rained.'], pullQuote: null, timeline: null }
const chapter = (...scenes: object[]) => ({ version: 1, title: ' February ', summary: 'Rain.', scenes })

/**
 * Even the Markdown case becomes a valid JSON string here, so the schema rejects it, not the JSON
 * parser.
 */
const parse = (value: unknown) => parseStoredChapterDocument(JSON.stringify(value), PERIOD)

test('reads a stored chapter and trims its texts, even if it has no figures because an older version wrote it', () => {
  expect(parse(chapter(scene))).toEqual({ ...chapter(scene), title: 'February' })
  // Two items may share a day, because only a date before the previous one is an error. Null
  // figures don't count as a second module next to the timeline.
  const sceneWithTimeline = { ...scene, timeline: timeline('2024-02-01', '2024-02-01', '2024-02-29'), figures: null }
  expect(parse(chapter(sceneWithTimeline, { ...scene, figures: { items: [entryCount] } }))).not.toBeNull()
})

describe('rejects', () => {
  // `pullQuote` may be null, but its key must be present.
  const { pullQuote, ...sceneWithoutPullQuote } = scene
  const withFigure = (figure: object) => ({ ...scene, figures: { items: [{ ...entryCount, ...figure }] } })
  // Valid by itself, so the cases below fail only because of the second timeline or the added
  // quote.
  const sceneWithTimeline = { ...scene, timeline: timeline('2024-02-01', '2024-02-02', '2024-02-03') }
  test.each([
    ["a day that doesn't exist", chapter({ ...scene, timeline: timeline('2024-02-01', '2024-02-02', '2024-02-30') })],
    ['a day of the next month', chapter({ ...scene, timeline: timeline('2024-02-01', '2024-02-02', '2024-03-01') })],
    ['days out of order', chapter({ ...scene, timeline: timeline('2024-02-02', '2024-02-01', '2024-02-03') })],
    ['two timelines', chapter(sceneWithTimeline, sceneWithTimeline)],
    ['a scene with both a quote and a timeline', chapter({ ...sceneWithTimeline, pullQuote: 'Rain!' })],
    ['a missing field', chapter(sceneWithoutPullQuote)],
    ['an unknown field', chapter({ ...scene, mood: 'grey' })],
    ['an empty quote', chapter({ ...scene, pullQuote: '  ' })],
    ['a count that begins with 0', chapter(withFigure({ value: '05' }))],
    ['a reported figure without a number', chapter(withFigure({ kind: 'reported', value: 'many', evidence: 'Many.' }))],
    ['Markdown from an older version', '# February'],
  ])('%s', (_case, document) => expect(parse(document)).toBeNull())
})
