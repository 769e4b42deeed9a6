// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { AnalysisPauseReason } from '#shared/analysis.ts'
import type { ChapterDocument } from '#shared/chapter-document.ts'
import type { SynthesisPeriod, SynthesisState } from '#shared/synthesis.ts'
import { renderApp } from '../testing/render-app.tsx'
import { chapterCover } from './cover/cover.ts'
import { chapterSceneLayout, chapterSceneTimelineOrientation } from './scene-layout.ts'

const createPeriod = (key: string): SynthesisPeriod => ({ kind: 'month', key })

// Fixed values on purpose: another hash, another order of the palettes or another bit shift would
// change the covers of existing chapters and fails here. The id leads to the palette at index 8,
// whose light colour becomes `color1` and whose accent becomes `color3`.
test('derives the colours and the shape of a cover from the id of the chapter', () => {
  const { palette, gradient } = chapterCover('month:2026-09')
  expect(palette.base).toBe('#ba2540')
  expect(gradient).toMatchObject({ blendAngle: 130, color1: '#ffbd8b', color3: '#ee6246' })
})

test('puts the quotation above or into the text of a long scene, and beside a shorter text', () => {
  // For 1000, this gives 999 letters "a" and one "b", plus three spaces around them. For 999 there
  // are 1002 characters with the spaces, but the scene must still count as short. So the test also
  // notices if blank text or spaces at the edges are counted.
  const paragraphsOfLength = (length: number) => [' ', ` ${'a'.repeat(length - 1)} `, 'b']
  const layouts = Array.from({ length: 5 }, (_, scene) =>
    chapterSceneLayout(createPeriod('2026-09'), scene, paragraphsOfLength(1000)),
  )
  // Comparing sets ignores how often each layout occurs. Both must occur among five neighbouring
  // scenes, and no long scene may have its quotation at the side.
  expect(new Set(layouts)).toEqual(new Set(['top_quote', 'center_quote']))
  expect(chapterSceneLayout(createPeriod('2026-09'), 0, paragraphsOfLength(999))).toBe('side_quote')
  // The timeline must alternate in step with the quotation: it is horizontal exactly where a long
  // scene of the same position would have a centred quotation.
  for (const [scene, layout] of layouts.entries()) {
    const isHorizontal = chapterSceneTimelineOrientation(createPeriod('2026-09'), scene) === 'horizontal'
    expect(isHorizontal).toBe(layout === 'center_quote')
  }
})

/**
 * The scene has no id, so its section shows no gallery and the tests need no answers about images.
 */
const createDocument = (title: string): ChapterDocument => ({
  version: 1,
  title,
  summary: 'Rain.',
  scenes: [{ type: 'narrative', title: 'Rain', paragraphs: ['It rained.'], pullQuote: null, timeline: null }],
})

const createReadyState = (period: SynthesisPeriod, title: string): SynthesisState => ({
  kind: 'ready',
  synthesis: {
    id: period.key,
    period,
    document: createDocument(title),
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

/**
 * The covers come in document order, so the result also shows how the library sorts them.
 */
const findCovers = () => [...document.querySelectorAll<HTMLElement>('[data-chapter-cover]')]
const waitForText = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text))

// Only two of the four months may appear: January 9999 isn't completed, and November 2024 has no
// chapter. The months are given unsorted, so that the expected order must come from the page.
test('lists the chapters, newest first, and keeps the search when the user returns from a chapter', async () => {
  const months = ['2024-12', '2025-03', '2024-11', '9999-01'].map((monthKey) => ({ monthKey, count: 3 }))
  const {
    findByName: find,
    getUrl: address,
    router,
  } = renderApp(['/synthesis'], {
    'db:moments:getMonthCounts': () => months,
    'synthesis:getState': (period) =>
      period.key === '2024-11' ? { kind: 'missing' } : createReadyState(period, `Café ${period.key}`),
  })
  await vi.waitFor(() => expect(findCovers().map(({ title, ariaLabel }) => title || ariaLabel)).toHaveLength(2))
  expect(findCovers().map((cover) => cover.getAttribute('aria-label'))).toEqual([
    'Open March 2025: Café 2025-03',
    'Open December 2024: Café 2024-12',
  ])

  ;(await find('Threads')).focus()
  const searchField = document.querySelector<HTMLInputElement>('[type=search]')
  // React remembers the last value that was set on the input element itself. The setter of the
  // prototype bypasses that, so React sees a change when the event arrives. With a plain
  // assignment, it would ignore the event.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(searchField, 'march MONTHLY cafe')
  searchField?.dispatchEvent(new Event('input', { bubbles: true }))
  await vi.waitFor(() => expect(findCovers()).toHaveLength(1))
  findCovers()[0]?.click()
  await waitForText('It rained.')
  expect(address()).toContain('period=2025-03')
  ;[...document.querySelectorAll('header a')]
    .find(({ textContent }) => textContent === 'Chapters')
    ?.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
  // Opening a chapter adds `period` to the search parameters but keeps `q`. So the library is
  // still filtered to one cover after the return.
  await vi.waitFor(() => expect(findCovers()).toHaveLength(1))
  expect(router.state.location.search).toMatchObject({ q: 'march MONTHLY cafe' })
})

test('says in the empty library whether a chapter is being written', async () => {
  const { bridge } = renderApp(['/synthesis'], {
    'synthesis:getQueueState': () => ({ kind: 'running', period: createPeriod('2025-03') }),
  })
  await waitForText('Preparing your chapters…')
  // The answer has to change before the notification, because the notification makes the page ask
  // again.
  bridge.answer({ 'synthesis:getQueueState': () => ({ kind: 'idle' }) })
  bridge.notify('synthesis:queue-state-changed')
  await waitForText('Your library is waiting')
})

// A failure counts only for its own month: with one in February, the page of March still says that
// it is preparing the chapter. A failure in March or a pause of the analysis changes the message.
// The last row has a pause too, but there the state "unavailable" takes precedence.
test.each<[SynthesisState, failedMonth: string, pauseReason: AnalysisPauseReason | null, message: string]>([
  [{ kind: 'missing' }, '2025-02', null, 'Preparing chapter…'],
  [{ kind: 'missing' }, '2025-02', 'offline', 'This chapter could not be prepared yet.'],
  [{ kind: 'missing' }, '2025-03', null, 'This chapter could not be prepared yet.'],
  [{ kind: 'unavailable', reason: 'no_moments' }, '2025-02', 'offline', 'This chapter is not available.'],
])(
  'with the state %o, a failure in %s and the analysis pause "%s", the page of March 2025 shows "%s"',
  async (state, failedMonth, pauseReason, message) => {
    renderApp(['/synthesis?period=2025-03'], {
      'analysis:getActivityStatus': () => ({ activeJobCount: 0, isAnalyzing: false, pauseReason }),
      'synthesis:getState': () => state,
      'synthesis:getQueueState': () => ({
        kind: 'failed',
        reason: 'generation_failed',
        period: createPeriod(failedMonth),
      }),
    })
    await waitForText(message)
  },
)
