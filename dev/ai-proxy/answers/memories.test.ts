import { expect, test } from 'vitest'
import { validateThreadProfile } from '#services/ai/thread-profile.ts'
import { answerEnrichment } from './enrichment.ts'
import { answerImage } from './images.ts'
import { answerThreadUpdate } from './thread-profiles.ts'

const createRequest = (content: string) => ({ model: 'm', messages: [{ role: 'user' as const, content }] })

test.each(['My sister Ana came to visit. ', '我的朋友小李来了，我们聊了很久很久。', '👩‍👩‍👧 '])(
  'adds new moments to the profile of a thread, and keeps it short enough: %s',
  (text) => {
    const update = (current_summary: string, dates: string[]) => {
      const thread = { name: 'Ana', type: 'RELATIONSHIP', current_summary }
      const new_moments = dates.map((date) => ({
        id: date,
        name: 'A visit',
        summary: text,
        date,
        content: text.repeat(99),
      }))
      const [decision] = answerThreadUpdate(
        createRequest(`# Threads\n\n${JSON.stringify([{ thread_key: 'T1', thread, new_moments }])}`),
      ).decisions
      return decision
    }
    const first = update('', ['2027-01-04'])
    const second = update(first?.summary ?? '', ['2027-02-01', '2027-02-02', '2027-02-03'])
    expect(validateThreadProfile(second?.summary ?? '')).toMatch(/2027-01-04[\s\S]*2027-02-03/)
    expect(update(second?.summary ?? '', ['2027-02-03'])).toEqual({ thread_key: 'T1', decision: 'keep', summary: null })
  },
)

test('keeps the profile that a model has written', () => {
  const thread = { name: 'Ana', type: 'RELATIONSHIP', current_summary: 'Ana Torres, the sister who moved to Lisbon.' }
  const new_moments = [{ id: 'a', name: 'A visit', summary: '', date: '2027-01-04', content: 'Ana came.' }]
  const { decisions } = answerThreadUpdate(
    createRequest(`# Threads\n\n${JSON.stringify([{ thread_key: 'T1', thread, new_moments }])}`),
  )
  expect(decisions).toEqual([{ thread_key: 'T1', decision: 'keep', summary: null }])
})

test('quotes a thought of the writer word for word, and nothing if there is none', () => {
  const quotes = (content: string, scope = 'all') =>
    answerEnrichment(createRequest(JSON.stringify({ content, scope, allowed_annotations: [] }))).quotes
  const thought = 'I realised on the way home that I had not been afraid once.'
  expect(quotes(`Long day.\n\n${thought} Bought milk.`)).toEqual([thought])
  expect(quotes(thought, 'anchors')).toEqual([])
  expect(quotes('Went to work and bought milk. The bus was late.')).toEqual([])
})

test('links only the first mention of a thread', () => {
  const allowed_annotations = [
    { thread_key: 'T1', anchor_text: 'Ana' },
    { thread_key: 'T1', anchor_text: 'ANA' },
    { thread_key: 'T3', anchor_text: 'Piano' },
  ]
  const { annotations } = answerEnrichment(
    createRequest(JSON.stringify({ content: '', scope: 'anchors', allowed_annotations })),
  )
  expect(annotations).toEqual([allowed_annotations[0], allowed_annotations[2]])
})

test('assigns an image to the moment that mentions one', () => {
  const moments = ['Slept badly.', 'Took a photo of Ana.'].map((content, i) => ({ moment_key: `M${i + 1}`, content }))
  const threads = ['Tom', 'Ana'].map((name, i) => ({ thread_key: `T${i + 1}`, name, type: 'RELATIONSHIP' }))
  expect(answerImage(createRequest(JSON.stringify({ moments, threads })))).toEqual({
    moment_key: 'M2',
    thread_keys: ['T2'],
  })
  expect(answerImage(createRequest(JSON.stringify({ moments: [], threads })))).toEqual({
    moment_key: null,
    thread_keys: [],
  })
})
