/** What the model may say of a month, and what is left of it when the month does not bear it out. */

import { expect, test } from 'vitest'
import type { SynthesisMomentSource } from '../db-ops/chapter-sources.ts'
import type { ChapterGenerationOutput, ChapterGenerationScene } from './chapter-answer.ts'
import { finalizeChapter } from './finalize-chapter.ts'
import { getMinimumSynthesisSceneCount, type MonthSources, monthSourcesOf } from './month-sources.ts'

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

const BREATHS = ' On …'.repeat(97)

/** Their keys are S1 to S4, and "Piano" is S5. */
const month = (): MonthSources =>
  monthSourcesOf(period, [
    moment(1, 'First lesson. It took **12 hours** to get there, and I was *so* happy.', {
      threads: [piano],
      images: [image('a', 'm1')],
    }),
    moment(2, 'I practised for 1.5 km of scales. Then 3\\*10 and 4\\*12 chords.', {
      threads: [piano],
      images: [image('a', 'm2'), image('b', 'm2')],
    }),
    moment(3, `Ran 12 km.${BREATHS}`, { threads: [piano] }),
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

function tell(scenes: Partial<ChapterGenerationScene>[], output: Partial<ChapterGenerationOutput> = {}) {
  const told = { version: 1 as const, title: 'May', summary: 'Music.', scenes: scenes.map(scene), ...output }
  const chapter = finalizeChapter(told, period, month())
  if (!chapter) throw new Error('Nothing was left')
  return { ...chapter.document, citations: chapter.citations }
}

const figure = (value: string, evidence: string | null, sourceKey: string) => {
  const kind: 'reported' | 'entry_count' = evidence ? 'reported' : 'entry_count'
  return { figures: { items: [{ kind, value, label: 'Piano days', sourceKey, evidence }] } }
}

test.each([
  ['days are counted here', figure('9', null, 'S5'), [{ value: '3', label: 'Piano', evidence: null }]],
  ['days of a moment', figure('9', null, 'S1'), undefined],
  ['a number with its words', figure('12 km', 'Ran 12 km.', 'S3'), [{ value: '12 km', label: 'Piano days' }]],
  ['the same in bold', figure('12 hours', 'It took **12 hours** to get there', 'S1'), [{ value: '12 hours' }]],
  [
    'a number with signs of Markdown',
    figure('3*10 and 4*12', 'Then 3*10 and 4*12 chords.', 'S2'),
    [{ value: '3*10 and 4*12', evidence: 'Then 3*10 and 4*12 chords.' }],
  ],
  ['a number below zero', figure('- 3 °C', 'Rain at - 3 °C.', 'S4'), [{ value: '- 3 °C' }]],
  ['part of a number', figure('2', 'It took 12 hours', 'S1'), undefined],
  ['part of a decimal', figure('1', '1.5 km of scales', 'S2'), undefined],
  ['a sentence that nobody wrote', figure('12 km', 'Ran 12 km in the rain.', 'S3'), undefined],
  ['a sentence that is too long once its dots stand apart', figure('12 km', `Ran 12 km.${BREATHS}`, 'S3'), undefined],
  ['a sentence of another day', figure('12 km', 'Ran 12 km.', 'S1'), undefined],
])('figures: %s', (_case, figures, kept) => {
  const { scenes } = tell([figures])
  if (kept) expect(scenes[0]?.figures?.items).toMatchObject(kept)
  else expect(scenes[0]?.figures).toBeNull()
})

test.each([
  ['as it stands there', 'I was *so* happy', 'I was so happy'],
  ['with other marks', '“I was so happy.”', 'I was so happy.'],
  ['with its own signs', 'Then 3*10 and 4*12 chords.', 'Then 3*10 and 4*12 chords.'],
  ['smoothed', 'I was very happy', null],
  ['from a day that the scene does not tell', 'Ran 12 km.', null],
])('a quotation %s', (_case, pullQuote, shown) => {
  expect(tell([{ pullQuote }]).scenes[0]?.pullQuote).toBe(shown)
})

const item = (day: number, sourceKey = `S${day}`) => ({ date: `2026-05-0${day}`, title: 'T', text: 'X', sourceKey })
const timeline = (...items: ReturnType<typeof item>[]) => ({ timeline: { items } })

test('only the first timeline that its days bear out stays, and a scene shows one thing', () => {
  const pullQuote = 'I was so happy'
  const { scenes } = tell([
    { ...timeline(item(1), item(2), item(3, 'S4')), pullQuote },
    { ...timeline(item(3), item(1), item(2)), ...figure('9', null, 'S5'), pullQuote },
    { ...timeline(item(1), item(2), item(3)), ...figure('9', null, 'S5') },
    figure('9', null, 'S5'),
  ])
  expect(scenes.map((told) => [told.pullQuote, told.timeline?.items.length, told.figures?.items.length])).toEqual([
    [pullQuote, undefined, undefined],
    [null, 3, undefined],
    [null, undefined, 1],
    [null, undefined, undefined],
  ])
  expect(scenes[1]?.timeline?.items.map(({ date }) => date.at(-1))).toEqual(['1', '2', '3'])
})

test('an image stands once, with a moment that its scene tells', () => {
  const { scenes } = tell([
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

test('prose leads to its days and threads, each once in a scene, and nowhere else', () => {
  const paragraphs = [
    'The [first lesson](citation:S1) at the Piano. [Again](citation:S1), and [more](citation:S8).',
    '  ',
    `[Long](citation:S2) ${'word '.repeat(300)}`,
    '... and [rain](citation:S4)',
  ]
  const { scenes, citations } = tell([{ paragraphs }, timeline(item(1), item(2), item(3))])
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

test('a sentence leads to its day, also where it is the first to name a thread', () => {
  const { scenes } = tell([{ paragraphs: ['I played the Piano [S2].', 'The Piano again.'] }])
  expect(scenes[0]?.paragraphs).toEqual(['[I played the Piano](citation:S2).', 'The [Piano](citation:S5) again.'])
})

test('a chapter never lacks words', () => {
  const long = 'word '.repeat(230).trim()
  const nameless = tell([{ title: ' ', paragraphs: [long] }], { title: ' ', summary: '' })
  expect([nameless.title, nameless.scenes[0]?.title, nameless.summary]).toEqual([
    'Chapter',
    'Chapter',
    long.slice(0, 899),
  ])
  expect(tell([{ paragraphs: [' '] }], { summary: 'Music,\0and rain.' }).scenes[0]?.paragraphs).toEqual([
    'Music, and rain.',
  ])
})

test.each([
  [20, 9, 3, 4],
  [8, 1, 1, 3],
  [2, 2, 2, 2],
  [2, 2, 1, 1],
])('%i moments on %i days with %i threads are told in %i scenes at least', (moments, days, threads, scenes) => {
  const statistics = { totalMoments: moments, activeDays: days, distinctRelatedThreads: threads }
  expect(getMinimumSynthesisSceneCount({ ...month().data, statistics })).toBe(scenes)
})
