/** Somebody pastes a conversation of 80,000 letters into a day, which becomes one moment. */

import { beforeEach, expect, test } from 'vitest'
import type { DecisionsBody } from '#dev/ai-proxy/kinds.ts'
import { useTestAiWork } from '#dev/test-ai-work.ts'
import { addRow } from '#dev/test-journal.ts'
import { getEnrichmentSource } from '../db-ops/analysis-jobs.ts'
import { getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { enrichMoment } from './moment-enrichment.ts'
import { matchExistingThreads } from './thread-linking.ts'
import { refreshThreadProfiles } from './thread-profile-updates.ts'

const service = await useTestAiWork()
const options = { accessToken: 'token', proxyUrl: service.url, signal: new AbortController().signal, timeout: 60_000 }
const bodiesOf = (kind: string) => service.log.filter((request) => request.kind === kind).map(({ body }) => body)

const lines = Array.from(
  { length: 1500 },
  (_, line) => `[01.03.26, 09:${line % 60}:07] Ana: see you at ${line} by the lake`,
)
const chat = { name: 'A chat with Ana', summary: 'We arranged to meet.', content: lines.join('\n') }
const profile = 'Somebody whom the writer met at work, and now sees now and then to cook, to walk or to talk. '.repeat(
  4,
)
let entry_id: string

beforeEach(() => {
  entry_id = addRow('entries', { entry_date: '2026-03-01', content: '[]', is_finished: true })
})

test('it is not asked about thread by thread', async () => {
  for (let index = 0; index < 100; index++)
    addRow('threads', { name: `Jonas${index}`, type: 'RELATIONSHIP', summary: profile })
  const ana = addRow('threads', { name: 'Ana', type: 'RELATIONSHIP', summary: profile })
  const moment = { name: chat.name, summary: chat.summary, description: chat.content }
  expect(await matchExistingThreads(moment, getAnalysisThreadContext(), options)).toEqual([ana])
  expect(bodiesOf('linking').length).toBeLessThan(5)
})

test('a model that judges what it is to its threads is shown all of them', async () => {
  const moment_id = addRow('moments', { ...chat, entry_id, discovery_status: 'done', linking_status: 'done' })
  for (const name of ['Ana', 'Sailing', 'Lake house'])
    addRow('relations', {
      entry_id,
      moment_id,
      thread_id: addRow('threads', { name, type: 'INTEREST', summary: profile }),
    })
  const source = getEnrichmentSource(moment_id)
  if (source) await enrichMoment(source, options)
  const [{ input }] = bodiesOf('relations') as [DecisionsBody]
  for (const name of ['Ana', 'Sailing', 'Lake house']) expect(input).toContain(`"name":"${name}"`)
})

test('the profile of its thread is written from the text of all other moments', async () => {
  const thread_id = addRow('threads', { name: 'Ana', type: 'RELATIONSHIP' })
  const earlier = { id: 'a', name: 'A walk', content: 'Ana and I walked to the old mill.' }
  for (const moment of [earlier, { ...chat, id: 'b' }])
    addRow('relations', {
      entry_id,
      thread_id,
      moment_id: addRow('moments', { ...moment, entry_id, date: '2026-03-01' }),
    })
  await refreshThreadProfiles(new Map(), options)
  expect(JSON.stringify(bodiesOf('thread_update'))).toContain('to the old mill')
})
