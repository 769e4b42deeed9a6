import { expect, test } from 'vitest'
import type { ExtractionResult } from '#services/analysis/extraction-schemas.ts'
import { prepareMomentsInWorker } from './moment-preparation.ts'

const moment = { name: 'A run', summary: '', quotes: [], significance: null, related_thread_refs: [] }
const createExtraction = (...descriptions: string[]): ExtractionResult => ({
  moments: descriptions.map((description) => ({ ...moment, description })),
  curation: { new_threads: [], relations: [], renames: [] },
  historical_links: [],
  core: { entry_content: '[]', attempt_id: 'a', summary_updates: [] },
})

test('returns the moments in order, with their text as BlockNote blocks', async () => {
  const { core, moments } = await prepareMomentsInWorker(createExtraction('# Up\n\nat *six*', ' ', 'home'))
  expect(core).toEqual({ entryContent: '[]', attemptId: 'a', summaryUpdates: [] })
  expect(moments.map(({ content }) => content)).toEqual(['# Up\n\nat *six*', ' ', 'home'])
  expect(moments.map(({ legacyDescription }) => JSON.parse(legacyDescription))).toMatchObject([
    [{ type: 'heading' }, { type: 'paragraph', content: [{ text: 'at ' }, { text: 'six', styles: { italic: true } }] }],
    [],
    [{ type: 'paragraph' }],
  ])
})

test('rejects invalid input, and rejects at once when aborted', async () => {
  const invalidExtraction = createExtraction('home')
  Object.assign(invalidExtraction.moments[0] ?? {}, { mood: 'fine' })
  await expect(prepareMomentsInWorker(invalidExtraction)).rejects.toThrow()
  const controller = new AbortController()
  // These are more than `MAX_WORKERS`, so that some are still waiting for a worker when they are aborted.
  const preparations = [1, 2, 3, 4].map(() => prepareMomentsInWorker(createExtraction('home'), controller.signal))
  controller.abort(new Error('Reopened'))
  for (const answer of preparations) await expect(answer).rejects.toThrow('Reopened')
  await expect(prepareMomentsInWorker(createExtraction('home'))).resolves.toBeTruthy()
})
