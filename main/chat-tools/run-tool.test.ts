import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { embedText } from '#dev/ai-proxy/answers/embeddings.ts'
import { type AiProxy, startAiProxy } from '#dev/ai-proxy/server.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { formatMomentEmbeddingDocument } from '#services/ai/embeddings.ts'
import { createMomentThreadHref } from '#shared/moment-thread-links.ts'
import { softDeleteEntry } from '../db-ops/entries.ts'
import { CURRENT_EMBEDDING, encodeFloat32Vector } from '../db-ops/moment-embeddings.ts'
import { CitationRegistry } from './citation-registry.ts'
import { getCuratorMemoryTools, JOURNAL_TOOLS } from './definitions.ts'
import { type JournalToolContext, runTool } from './run-tool.ts'

let service: AiProxy
let context: JournalToolContext

useTestJournal()
beforeAll(async () => {
  service = await startAiProxy({ port: 0 })
  context = { accessToken: 'token', proxyUrl: service.url }
})
afterAll(() => service.close())
afterEach(() => service.reset())

type Options = Partial<JournalToolContext> & { sources?: CitationRegistry }

const callTool = async (name: string, given: unknown, { sources, ...more }: Options = {}) => {
  const text = typeof given === 'string' ? given : JSON.stringify(given)
  return JSON.parse(await runTool({ function: { name, arguments: text } }, sources, { ...context, ...more }))
}

const ID = '7d9b3c52-0f4e-4a61-9d5b-6a3f0c8e2b17'

describe('returns an error message for an invalid call', () => {
  test.each<[string, unknown, string, Partial<JournalToolContext>?]>([
    ['search', {}, 'Unknown tool: search'],
    ['constructor', {}, 'Unknown tool: constructor'],
    ['get_thread', '[]', 'Could not parse arguments: arguments must be a JSON object'],
    ['get_thread', '{', 'Could not parse arguments: invalid JSON: '],
    ['get_thread', { id: 'me' }, 'Invalid arguments: id: '],
    ['get_thread', { id: ID, all: true }, 'Invalid arguments: <root>: '],
    ['get_synthesis', { period: 'month', key: '2026-13' }, 'Invalid arguments: key: '],
    ['get_synthesis', { period: 'month', key: '2026-03' }, 'No synthesis found for month'],
    ['find_moments', ' ', 'Invalid arguments: <root>: query or thread_id is required'],
    ['find_moments', { thread_id: ID, retrieval: 'fts' }, 'Invalid arguments: retrieval: retrieval requires query'],
    ['find_moments', { query: 'a', limit: 40 }, 'Invalid arguments: limit: focused retrieval is limited to 30 results'],
    ['find_moments', { query: 'a', cursor: 'x' }, 'Tool failed: Invalid find_moments cursor'],
    [
      'find_moments',
      { query: 'a', cursor: 'x' },
      'Invalid arguments: find_moments pagination is unavailable to the curator',
      { retrievalProfile: 'curator' },
    ],
    [
      'find_threads',
      { limit: 13 },
      'Invalid arguments: curator find_threads is limited to 12 results',
      { retrievalProfile: 'curator' },
    ],
  ])('%s %j', async (name, given, error, more) => {
    expect((await callTool(name, given, more)).error).toContain(error)
  })
})

const addMoment = (moment: Parameters<typeof addRow<'moments'>>[1]) => {
  const id = addRow('moments', moment)
  const vector = encodeFloat32Vector(embedText(formatMomentEmbeddingDocument(moment.name ?? '', moment.summary ?? '')))
  addRow('moment_embeddings', { moment_id: id, ...CURRENT_EMBEDDING, status: 'ready', vector })
  return id
}

test('reads single records, and gives each source one citation key', async () => {
  const paragraph = { type: 'paragraph', content: [{ type: 'text', text: 'Rain 🌧'.repeat(1000), styles: {} }] }
  const entry_id = addRow('entries', { entry_date: '2026-03-01', content: JSON.stringify([paragraph]) })
  const thread = addRow('threads', { name: 'Ana', type: 'RELATIONSHIP', summary: 'A friend' })
  const content = `With [Ana](${createMomentThreadHref([thread])}) in the rain`
  const moment = addMoment({ entry_id, date: '2026-03-01', name: 'Rain', content, summary: 'Wet' })
  const sources = new CitationRegistry()

  const day = await callTool('get_entry_by_date', { date: '2026-03-01' }, { sources })
  expect(day).toMatchObject({ id: entry_id, content_truncated: true, total_chars: 7000, citation_key: 'S1' })
  expect(day.content.length).toBeLessThanOrEqual(6000)
  expect(day.content.isWellFormed()).toBe(true)
  expect(await callTool('get_moment', { id: moment }, { sources })).toMatchObject({
    content: 'With Ana in the rain',
    citation_key: 'S2',
  })
  expect(await callTool('get_thread', { id: thread }, { sources })).toMatchObject({
    summary: 'A friend',
    citation_key: 'S3',
  })
  expect((await callTool('find_moments', { query: 'rain' }, { sources })).moments[0].citation_key).toBe('S2')
  expect(sources.finalize('It was [in the rain](citation:S2)')[0]?.references[0]?.kind).toBe('exact_quote')
  expect(await callTool('get_moment', { id: ID })).toEqual({ found: false, id: ID })
  expect(await callTool('get_entry_by_date', { date: '2026-03-02' })).toEqual({ found: false, date: '2026-03-02' })
})

test('returns a chapter as Markdown, but only while its month has moments', async () => {
  const paragraphs = ['It [rained](citation:S1).']
  const figure = { kind: 'entry_count', value: '1', label: 'With Ana', sourceKey: 'S1', evidence: null }
  const scene = { type: 'narrative', title: 'Rain', paragraphs, pullQuote: null, timeline: null }
  const document = { version: 1, title: 'March', summary: 'Wet.', scenes: [{ ...scene, figures: { items: [figure] } }] }
  const chapter = { period_kind: 'month', prompt_version: 1, model: 'm', generated_at: '2026-04-01T00:00:00.000Z' }
  addRow('syntheses', { ...chapter, period_key: '2026-03', content: JSON.stringify(document) })
  addRow('syntheses', { ...chapter, period_key: '2026-02', content: '# February' })
  const days = ['2026-02-01', '2026-03-01'].map((date) => {
    const entry_id = addRow('entries', { entry_date: date, content: '[]', is_finished: true })
    addRow('entry_analysis', { entry_id, status: 'done' })
    addRow('moments', { entry_id, date })
    return entry_id
  })
  const getSynthesisCall = (key: string) => ({
    function: { name: 'get_synthesis', arguments: JSON.stringify({ period: 'month', key }) },
  })
  expect(await runTool(getSynthesisCall('2026-03'))).toBe(
    '# March\n\nWet.\n\n## Rain\n\nIt rained.\n\n### In numbers\n- **1 entry in this month**: With Ana',
  )
  expect(await runTool(getSynthesisCall('2026-02'))).toBe('{"error":"No structured synthesis found for month"}')
  for (const id of days) softDeleteEntry(id)
  expect(await runTool(getSynthesisCall('2026-03'))).toBe('{"error":"No synthesis found for month"}')
})

test('lists the moments of a thread page by page, and rejects the cursor of another search', async () => {
  const entry_id = addRow('entries', {})
  const thread_id = addRow('threads', { name: 'Work' })
  for (let day = 10; day < 31; day++) {
    const moment_id = addRow('moments', { entry_id, date: `2026-03-${day}`, name: `Day ${day}` })
    addRow('relations', { entry_id, thread_id, moment_id })
  }
  const first = await callTool('find_moments', { thread_id, order: 'chronological' })
  expect(first).toMatchObject({ retrieval: 'timeline', moments: { length: 20, 0: { name: 'Day 10' } } })
  expect(first.moments[0].related_threads).toEqual([{ id: thread_id, name: 'Work', type: null }])
  const { next_cursor: cursor } = first.coverage
  const rest = await callTool('find_moments', { thread_id, order: 'chronological', cursor })
  expect(rest.coverage).toEqual({
    returned_count: 1,
    matching_count: 21,
    has_more: false,
    available_from: '2026-03-10',
    available_to: '2026-03-30',
  })
  expect((await callTool('find_moments', { thread_id, cursor })).error).toContain('cursor does not match')
  const curated = await callTool('find_moments', { thread_id }, { retrievalProfile: 'curator' })
  expect(curated.coverage).not.toHaveProperty('next_cursor')
  expect(curated.moments).toHaveLength(8)
  expect(await callTool('find_moments', { thread_id: ID })).toMatchObject({
    found: false,
    coverage: { matching_count: 0 },
  })
})

test('searches by keywords alone if the AI service fails, unless strictRetrieval is set', async () => {
  const entry_id = addRow('entries', {})
  addMoment({ entry_id, name: 'A piano lesson', summary: 'Scales' })
  addMoment({ entry_id, name: 'A walk', summary: 'By the lake' })
  const find = (retrieval?: string, more = {}) => callTool('find_moments', { query: 'piano', retrieval }, more)
  const both = { candidate_count: 2, embedding_searchable_count: 2, lexical_match_count: 1, scope_count: 2 }
  expect(await find()).toMatchObject({ retrieval: 'hybrid', coverage: both, moments: [{ name: 'A piano lesson' }, {}] })
  service.disturb({ status: 500 })
  const words = { candidate_count: 1, embedding_searchable_count: 0, lexical_match_count: 1 }
  expect(await find()).toMatchObject({ retrieval: 'fts', coverage: words })
  expect(await find('semantic')).toEqual({ error: 'Tool failed: Moment search is temporarily unavailable' })
  expect((await find('hybrid', { strictRetrieval: true })).error).toContain('Tool failed: ')
})

test('offers the curator fewer tools and lower limits', () => {
  const [full, curated] = [JOURNAL_TOOLS, getCuratorMemoryTools()].map((tools) => {
    return tools.find((tool) => tool.function.name === 'find_moments')?.function.parameters.properties
  })
  expect(getCuratorMemoryTools()).toHaveLength(4)
  expect(Object.keys(curated ?? {})).toEqual(['query', 'from', 'to', 'thread_id', 'retrieval', 'order', 'limit'])
  expect([full?.limit?.maximum, curated?.limit?.maximum]).toEqual([50, 15])
})
