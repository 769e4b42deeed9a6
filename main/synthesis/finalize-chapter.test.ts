/**
 * Tests which parts of the model's answer are kept in a chapter. Parts that the month's moments don't support are
 * removed.
 */

import { expect, test } from 'vitest'
import type { SynthesisMomentSource } from '../db-ops/chapter-sources.ts'
import type { ChapterGenerationOutput, ChapterGenerationScene } from './chapter-answer.ts'
import { finalizeSynthesisDocumentCitations } from './finalize-chapter.ts'
import { buildMonthSources, getMinimumSynthesisSceneCount, type MonthSources } from './month-sources.ts'

const period = { kind: 'month', key: '2026-05' } as const
const piano = { id: 'piano', name: 'Piano', summary: null, updatedAt: '' }
const image = (id: string, momentId: string) => ({
  id,
  momentId,
  momentTitle: '',
  date: '2026-05-01',
  name: '',
  mimeType: 'image/png',
  width: 1,
  height: 1,
})
const moment = (day: number, content: string, more: Partial<SynthesisMomentSource> = {}): SynthesisMomentSource => ({
  id: `m${day}`,
  entryId: `e${day}`,
  name: `Day ${day}`,
  summary: null,
  content,
  date: `2026-05-0${day}`,
  updatedAt: '',
  threads: [],
  images: [],
  ...more,
})

/**
 * After normalisation this text is longer than a figure's evidence may be, because each "…" becomes three characters.
 */
const TEXT_WITH_DOTS = ' On …'.repeat(97)

/** A month with four moments, whose citation keys are S1 to S4. The thread "Piano" has the key S5. */
const createMonth = (): MonthSources =>
  buildMonthSources(period, [
    moment(1, 'First lesson. It took **12 hours** to get there, and I was *so* happy.', {
      threads: [piano],
      images: [image('a', 'm1')],
    }),
    moment(2, 'I practised for 1.5 km of scales. Then 3\\*10 and 4\\*12 chords.', {
      threads: [piano],
      images: [image('a', 'm2'), image('b', 'm2')],
    }),
    moment(3, `Ran 12 km.${TEXT_WITH_DOTS}`, { threads: [piano] }),
    moment(4, 'Rain at - 3 °C.'),
  ])

const scene = (changes: Partial<ChapterGenerationScene> = {}): ChapterGenerationScene => ({
  sourceKeys: ['S1', 'S2', 'S5', 'S9'],
  imageKeys: [],
  type: 'narrative',
  title: 'Lessons',
  paragraphs: ['A month of lessons.'],
  pullQuote: null,
  figures: null,
  timeline: null,
  ...changes,
})

/** Returns the chapter that is made from an answer with these scenes. */
function finalize(scenes: Partial<ChapterGenerationScene>[], output: Partial<ChapterGenerationOutput> = {}) {
  const answer = { version: 1 as const, title: 'May', summary: 'Music.', scenes: scenes.map(scene), ...output }
  const chapter = finalizeSynthesisDocumentCitations(answer, period, createMonth())
  if (!chapter) throw new Error('The chapter is invalid')
  return { ...chapter.document, citations: chapter.citations }
}

const figure = (value: string, evidence: string | null, sourceKey: string) => {
  const kind: 'reported' | 'entry_count' = evidence ? 'reported' : 'entry_count'
  return { figures: { items: [{ kind, value, label: 'Piano days', sourceKey, evidence }] } }
}

test.each([
  ['corrects a wrong number of days', figure('9', null, 'S5'), [{ value: '3', label: 'Piano', evidence: null }]],
  ['removes a number of days for a moment instead of a thread', figure('9', null, 'S1'), undefined],
  ['keeps a number from the journal', figure('12 km', 'Ran 12 km.', 'S3'), [{ value: '12 km', label: 'Piano days' }]],
  [
    'keeps a number that is bold in the journal',
    figure('12 hours', 'It took **12 hours** to get there', 'S1'),
    [{ value: '12 hours' }],
  ],
  [
    'keeps a number that has escaped characters in the journal',
    figure('3*10 and 4*12', 'Then 3*10 and 4*12 chords.', 'S2'),
    [{ value: '3*10 and 4*12', evidence: 'Then 3*10 and 4*12 chords.' }],
  ],
  ['keeps the minus sign of a number', figure('- 3 °C', 'Rain at - 3 °C.', 'S4'), [{ value: '- 3 °C' }]],
  ['removes a part of a number', figure('2', 'It took 12 hours', 'S1'), undefined],
  ['removes a part of a decimal number', figure('1', '1.5 km of scales', 'S2'), undefined],
  [
    'removes a number with a sentence that is not in the journal',
    figure('12 km', 'Ran 12 km in the rain.', 'S3'),
    undefined,
  ],
  [
    'removes a number with a sentence that is too long after normalisation',
    figure('12 km', `Ran 12 km.${TEXT_WITH_DOTS}`, 'S3'),
    undefined,
  ],
  ['removes a number with a sentence from another day', figure('12 km', 'Ran 12 km.', 'S1'), undefined],
])('figures: %s', (_case, figures, expectedItems) => {
  const { scenes } = finalize([figures])
  if (expectedItems) expect(scenes[0]?.figures?.items).toMatchObject(expectedItems)
  else expect(scenes[0]?.figures).toBeNull()
})

test.each([
  ['keeps a literal quote', 'I was *so* happy', 'I was so happy'],
  ['keeps a quote in quotation marks', '“I was so happy.”', 'I was so happy.'],
  ['keeps the asterisks of a calculation', 'Then 3*10 and 4*12 chords.', 'Then 3*10 and 4*12 chords.'],
  ['removes a quote with changed words', 'I was very happy', null],
  ['removes a quote from a day that is not a source of the scene', 'Ran 12 km.', null],
])('quotes: %s', (_case, pullQuote, expectedQuote) => {
  expect(finalize([{ pullQuote }]).scenes[0]?.pullQuote).toBe(expectedQuote)
})

const timelineItem = (day: number, sourceKey = `S${day}`) => ({
  date: `2026-05-0${day}`,
  title: 'T',
  text: 'X',
  sourceKey,
})
const timeline = (...items: ReturnType<typeof timelineItem>[]) => ({ timeline: { items } })

test('keeps only the first valid timeline, and only one of timeline, figures and quote in each scene', () => {
  const pullQuote = 'I was so happy'
  const { scenes } = finalize([
    { ...timeline(timelineItem(1), timelineItem(2), timelineItem(3, 'S4')), pullQuote },
    { ...timeline(timelineItem(3), timelineItem(1), timelineItem(2)), ...figure('9', null, 'S5'), pullQuote },
    { ...timeline(timelineItem(1), timelineItem(2), timelineItem(3)), ...figure('9', null, 'S5') },
    figure('9', null, 'S5'),
  ])
  const shownParts = scenes.map((scene) => [scene.pullQuote, scene.timeline?.items.length, scene.figures?.items.length])
  expect(shownParts).toEqual([
    [pullQuote, undefined, undefined],
    [null, 3, undefined],
    [null, undefined, 1],
    [null, undefined, undefined],
  ])
  expect(scenes[1]?.timeline?.items.map(({ date }) => date.at(-1))).toEqual(['1', '2', '3'])
})

test('shows each image once, in a scene that has its moment as a source', () => {
  const { scenes } = finalize([
    { sourceKeys: ['S2'], imageKeys: ['I1', 'I1', 'I3'] },
    { sourceKeys: ['S1'], imageKeys: ['I1', 'I2'] },
    { sourceKeys: ['S1', 'S2'], imageKeys: ['I2'] },
  ])
  expect(scenes.map(({ gallery }) => gallery?.images)).toEqual([
    [{ momentId: 'm2', attachmentId: 'a' }],
    [],
    [{ momentId: 'm2', attachmentId: 'b' }],
  ])
})

test('links each moment and thread once in a scene, and removes invalid links', () => {
  const paragraphs = [
    'The [first lesson](citation:S1) at the Piano. [Again](citation:S1), and [more](citation:S8).',
    '  ',
    `[Long](citation:S2) ${'word '.repeat(300)}`,
    '... and [rain](citation:S4)',
  ]
  const { scenes, citations } = finalize([{ paragraphs }, timeline(timelineItem(1), timelineItem(2), timelineItem(3))])
  const [first, second = '', third] = scenes[0]?.paragraphs ?? []
  expect(first).toBe('The [first lesson](citation:S1) at the [Piano](citation:S5). Again, and more.')
  expect([second.length <= 1200, second.startsWith('Long word')]).toEqual([true, true])
  expect(third).toBe('... and [rain](citation:S4)')
  expect(scenes[0]?.paragraphs).toHaveLength(3)
  expect(citations.map(({ key, references }) => [key, references.length])).toEqual([
    ['S1', 1],
    ['S2', 0],
    ['S3', 0],
    ['S4', 1],
    ['S5', 1],
  ])
})

test('links a sentence to its moment, even if it has the first mention of a thread', () => {
  const { scenes } = finalize([{ paragraphs: ['I played the Piano [S2].', 'The Piano again.'] }])
  expect(scenes[0]?.paragraphs).toEqual(['[I played the Piano](citation:S2).', 'The [Piano](citation:S5) again.'])
})

test('replaces empty titles, summaries and paragraphs', () => {
  const longText = 'word '.repeat(230).trim()
  const chapter = finalize([{ title: ' ', paragraphs: [longText] }], { title: ' ', summary: '' })
  expect([chapter.title, chapter.scenes[0]?.title, chapter.summary]).toEqual([
    'Chapter',
    'Chapter',
    longText.slice(0, 899),
  ])
  expect(finalize([{ paragraphs: [' '] }], { summary: 'Music,\0and rain.' }).scenes[0]?.paragraphs).toEqual([
    'Music, and rain.',
  ])
})

test.each([
  [20, 9, 3, 4],
  [8, 1, 1, 3],
  [2, 2, 2, 2],
  [2, 2, 1, 1],
])('requires for %i moments on %i days with %i threads at least %i scenes', (moments, days, threads, scenes) => {
  const statistics = { totalMoments: moments, activeDays: days, distinctRelatedThreads: threads }
  expect(getMinimumSynthesisSceneCount({ ...createMonth().sourceData, statistics })).toBe(scenes)
})
