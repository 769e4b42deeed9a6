import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { applyEnrichment, getEnrichmentSource } from './derived-analysis-jobs.ts'
import { invalidateMomentRelations } from './invalidation.ts'

useTestJournal()

test('keeps the link to a thread whose name contains Markdown syntax when the moment is enriched again', () => {
  const entry_id = addRow('entries', { is_finished: true })
  const id = addRow('moments', { entry_id, content: 'We tried my_app.' })
  const thread_id = addRow('threads', { name: 'my_app' })
  addRow('relations', { entry_id, moment_id: id, thread_id })
  for (const _round of ['first', 'second']) {
    const source = getEnrichmentSource(id)
    if (!source) throw new Error('The moment is not due')
    applyEnrichment(source, {
      score: 0.5,
      emotion_tags: [],
      quotes: [],
      annotations: [{ thread_key: 'T1', anchor_text: 'my_app' }],
      relations: [{ thread_key: 'T1', significance_score: 0.5, tags: [] }],
    })
    expect(getDatabase().prepare('select content from moments').pluck().get()).toBe(
      `We tried [my\\_app](https://thread.orvale.invalid/?id=${thread_id}).`,
    )
    invalidateMomentRelations([id], new Date().toISOString())
  }
})
