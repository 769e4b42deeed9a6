import { expect, test } from 'vitest'
import type { ExtractionResult } from '#services/analysis/extraction-schemas.ts'
import { prepareMomentsInWorker } from './moment-preparation.ts'

const moment = { name: 'A run', summary: '', quotes: [], significance: null, related_thread_refs: [] }
const extractionOf = (...descriptions: string[]): ExtractionResult => ({
  moments: descriptions.map((description) => ({ ...moment, description })),
  curation: { new_threads: [], relations: [], renames: [] },
  historical_links: [],
  core: { entry_content: '[]', attempt_id: 'a', summary_updates: [] },
})

test('moments come back in order, with their text as blocks', async () => {
  const { core, moments } = await prepareMomentsInWorker(extractionOf('# Up\n\nat *six*', ' ', 'home'))
  expect(core).toEqual({ entryContent: '[]', attemptId: 'a', summaryUpdates: [] })
  expect(moments.map(({ content }) => content)).toEqual(['# Up\n\nat *six*', ' ', 'home'])
  expect(moments.map(({ legacyDescription }) => JSON.parse(legacyDescription))).toMatchObject([
    [{ type: 'heading' }, { type: 'paragraph', content: [{ text: 'at ' }, { text: 'six', styles: { italic: true } }] }],
    [],
    [{ type: 'paragraph' }],
  ])
})

test('what can not be prepared is refused, and an abort ends the wait', async () => {
  const broken = extractionOf('home')
  Object.assign(broken.moments[0] ?? {}, { mood: 'fine' })
  await expect(prepareMomentsInWorker(broken)).rejects.toThrow()
  const controller = new AbortController()
  // More than may run at once: those that wait for their turn hear of it too.
  const answers = [1, 2, 3, 4].map(() => prepareMomentsInWorker(extractionOf('home'), controller.signal))
  controller.abort(new Error('Reopened'))
  for (const answer of answers) await expect(answer).rejects.toThrow('Reopened')
  await expect(prepareMomentsInWorker(extractionOf('home'))).resolves.toBeTruthy()
})
