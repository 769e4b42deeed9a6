// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { AnalysisPauseReason } from '#shared/analysis.ts'
import type { ChapterDocument } from '#shared/chapter-document.ts'
import type { SynthesisPeriod, SynthesisState } from '#shared/synthesis.ts'
import { openWindow } from '../testing/open-window.tsx'
import { chapterCover } from './cover/cover.ts'
import { chapterSceneLayout, chapterSceneTimelineOrientation } from './scene-layout.ts'

const month = (key: string): SynthesisPeriod => ({ kind: 'month', key })

test('a cover is the same everywhere', () => {
  const { palette, gradient } = chapterCover('month:2026-09')
  expect(palette.base).toBe('#ba2540')
  expect(gradient).toMatchObject({ blendAngle: 130, color1: '#ffbd8b', color3: '#ee6246' })
})

test('only a long scene has its quotation above or amid the text', () => {
  const words = (length: number) => [' ', ` ${'a'.repeat(length - 1)} `, 'b']
  const layouts = Array.from({ length: 5 }, (_, scene) => chapterSceneLayout(month('2026-09'), scene, words(1000)))
  expect(new Set(layouts)).toEqual(new Set(['top_quote', 'center_quote']))
  expect(chapterSceneLayout(month('2026-09'), 0, words(999))).toBe('side_quote')
  for (const [scene, layout] of layouts.entries()) {
    const isHorizontal = chapterSceneTimelineOrientation(month('2026-09'), scene) === 'horizontal'
    expect(isHorizontal).toBe(layout === 'center_quote')
  }
})

const chapter = (title: string): ChapterDocument => ({
  version: 1,
  title,
  summary: 'Rain.',
  scenes: [{ type: 'narrative', title: 'Rain', paragraphs: ['It rained.'], pullQuote: null, timeline: null }],
})

const ready = (period: SynthesisPeriod, title: string): SynthesisState => ({
  kind: 'ready',
  synthesis: {
    id: period.key,
    period,
    document: chapter(title),
    citations: [],
    sourceData: null,
    isStale: false,
    coverageStart: '',
    coverageEnd: '',
    promptVersion: 1,
    model: '',
    generatedAt: '',
    updatedAt: '',
  },
})

const covers = () => [...document.querySelectorAll<HTMLElement>('[data-chapter-cover]')]
const reads = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text))

test('the library shows the months that are told, newest first, and keeps its view behind a chapter', async () => {
  const months = ['2024-12', '2025-03', '2024-11', '9999-01'].map((monthKey) => ({ monthKey, count: 3 }))
  const { find, address, router } = openWindow(['/synthesis'], {
    'db:moments:getMonthCounts': () => months,
    'synthesis:getState': (period) =>
      period.key === '2024-11' ? { kind: 'missing' } : ready(period, `Café ${period.key}`),
  })
  await vi.waitFor(() => expect(covers().map(({ title, ariaLabel }) => title || ariaLabel)).toHaveLength(2))
  expect(covers().map((cover) => cover.getAttribute('aria-label'))).toEqual([
    'Open March 2025: Café 2025-03',
    'Open December 2024: Café 2024-12',
  ])

  ;(await find('Threads')).focus()
  const field = document.querySelector<HTMLInputElement>('[type=search]')
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, 'march MONTHLY cafe')
  field?.dispatchEvent(new Event('input', { bubbles: true }))
  await vi.waitFor(() => expect(covers()).toHaveLength(1))
  covers()[0]?.click()
  await reads('It rained.')
  expect(address()).toContain('period=2025-03')
  ;[...document.querySelectorAll('header a')]
    .find(({ textContent }) => textContent === 'Chapters')
    ?.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
  await vi.waitFor(() => expect(covers()).toHaveLength(1))
  expect(router.state.location.search).toMatchObject({ q: 'march MONTHLY cafe' })
})

test('while there is none, the library says whether one is coming', async () => {
  const { bridge } = openWindow(['/synthesis'], {
    'synthesis:getQueueState': () => ({ kind: 'running', period: month('2025-03') }),
  })
  await reads('Preparing your chapters…')
  bridge.answer({ 'synthesis:getQueueState': () => ({ kind: 'idle' }) })
  bridge.notify('synthesis:queue-state-changed')
  await reads('Your library is waiting')
})

test.each<[SynthesisState, failed: string, pauseReason: AnalysisPauseReason | null, text: string]>([
  [{ kind: 'missing' }, '2025-02', null, 'Preparing chapter…'],
  [{ kind: 'missing' }, '2025-02', 'offline', 'This chapter could not be prepared yet.'],
  [{ kind: 'missing' }, '2025-03', null, 'This chapter could not be prepared yet.'],
  [{ kind: 'unavailable', reason: 'no_moments' }, '2025-02', 'offline', 'This chapter is not available.'],
])('a chapter that is %o while %s was refused, and the AI rests: %s', async (state, failed, pauseReason, text) => {
  openWindow(['/synthesis?period=2025-03'], {
    'analysis:getActivityStatus': () => ({ activeJobCount: 0, isAnalyzing: false, pauseReason }),
    'synthesis:getState': () => state,
    'synthesis:getQueueState': () => ({ kind: 'failed', reason: 'generation_failed', period: month(failed) }),
  })
  await reads(text)
})
