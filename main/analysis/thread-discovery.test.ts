import { expect, test } from 'vitest'
import type { AnalysisCheckpoint, StagedMoment } from '../db-ops/staged-analysis.ts'
import { DISCOVERY_WAIT_MS, selectDiscoveryBatch } from './thread-discovery.ts'

const WALK: StagedMoment = {
  id: 'walk',
  name: 'A walk',
  summary: null,
  description: 'We walked.',
  discovery_status: 'pending',
  linking_status: 'pending',
}
const DAY = { attemptId: 'attempt', revision: 'revision', content: '[]', discoveryDone: false, moments: [WALK] }

/**
 * The queue checks again when the first day has waited long enough. If the batch were still empty then, the queue would
 * check again and again without a pause.
 */
test.each([
  ['the earlier day', DISCOVERY_WAIT_MS, 10, 2],
  ['the later day', 10, DISCOVERY_WAIT_MS, 2],
  ['neither', 10, 10, 0],
])('starts a batch during extractions if %s has waited long enough', (_case, earlier, later, count) => {
  const now = Date.now()
  const ready: AnalysisCheckpoint[] = [
    { ...DAY, entryId: 'one', date: '2026-03-01', readyAt: now - earlier },
    { ...DAY, entryId: 'other', date: '2026-03-02', readyAt: now - later },
  ]
  expect(selectDiscoveryBatch(ready, [], true, now)).toHaveLength(count)
})
