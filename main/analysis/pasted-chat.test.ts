/**
 * Tests what happens when the user pastes a chat of 80,000 characters into an entry. It becomes a single, very long
 * moment.
 */

import { beforeEach, expect, test } from 'vitest'
import type { DecisionsBody } from '#dev/ai-proxy/requests.ts'
import { useTestAiService } from '#dev/test-ai-service.ts'
import { addRow } from '#dev/test-journal.ts'
import { getEnrichmentSource } from '../db-ops/derived-analysis-jobs.ts'
import { getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { enrichMoment } from './moment-enrichment.ts'
import { matchExistingThreads } from './thread-linking.ts'
import { refreshThreadProfiles } from './thread-profile-updates.ts'

const service = await useTestAiService()
const options = { accessToken: 'token', proxyUrl: service.url, signal: new AbortController().signal, timeout: 60_000 }
const getRequestBodies = (kind: string) =>
  service.log.filter((request) => request.kind === kind).map(({ body }) => body)

const lines = Array.from(
  { length: 1500 },
  (_, line) => `[01.03.26, 09:${line % 60}:07] Ana: see you at ${line} by the lake`,
)
const pastedChat = { name: 'A chat with Ana', summary: 'We arranged to meet.', content: lines.join('\n') }
const profile = 'Somebody whom the writer met at work, and now sees now and then to cook, to walk or to talk. '.repeat(
  4,
)
let entry_id: string

beforeEach(() => {
  entry_id = addRow('entries', { entry_date: '2026-03-01', content: '[]', is_finished: true })
})

test('finds the threads of a very long moment with only a few requests', async () => {
  for (let index = 0; index < 100; index++)
    addRow('threads', { name: `Jonas${index}`, type: 'RELATIONSHIP', summary: profile })
  const ana = addRow('threads', { name: 'Ana', type: 'RELATIONSHIP', summary: profile })
  const moment = { name: pastedChat.name, summary: pastedChat.summary, description: pastedChat.content }
  expect(await matchExistingThreads(moment, getAnalysisThreadContext(), options)).toEqual([ana])
  expect(getRequestBodies('linking').length).toBeLessThan(5)
})

test('sends all threads of a very long moment when its relations are assessed', async () => {
  const moment_id = addRow('moments', { ...pastedChat, entry_id, discovery_status: 'done', linking_status: 'done' })
  for (const name of ['Ana', 'Sailing', 'Lake house'])
    addRow('relations', {
      entry_id,
      moment_id,
      thread_id: addRow('threads', { name, type: 'INTEREST', summary: profile }),
    })
  const source = getEnrichmentSource(moment_id)
  if (source) await enrichMoment(source, options)
  const [{ input }] = getRequestBodies('relations') as [DecisionsBody]
  for (const name of ['Ana', 'Sailing', 'Lake house']) expect(input).toContain(`"name":"${name}"`)
})

test('sends the text of the other moments when the profile of a thread is updated', async () => {
  const thread_id = addRow('threads', { name: 'Ana', type: 'RELATIONSHIP' })
  const earlierMoment = { id: 'a', name: 'A walk', content: 'Ana and I walked to the old mill.' }
  for (const moment of [earlierMoment, { ...pastedChat, id: 'b' }])
    addRow('relations', {
      entry_id,
      thread_id,
      moment_id: addRow('moments', { ...moment, entry_id, date: '2026-03-01' }),
    })
  await refreshThreadProfiles(new Map(), options)
  expect(JSON.stringify(getRequestBodies('thread_update'))).toContain('to the old mill')
})
