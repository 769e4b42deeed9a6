/** Gives moments that only have a description from earlier their text in Markdown. The description stays. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MomentRow } from '#db/records/memory.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getDatabase } from '../db/connection.ts'
import { convertLegacyMomentDescription } from './legacy-description-conversion.ts'
import { nextWriteTime, notifyLocalWrite } from './records.ts'

const log = createLogger('MomentContentMigration')

const DEFAULT_BATCH_SIZE = 100
const UNCONVERTED = 'deleted_at is null and content is null and description is not null'

type Candidate = Pick<MomentRow, 'id'> & { description: string }

interface Conversions {
  converted: number
  failed: number
}

/** All moments of the journal, each tried once. One that can't be converted is tried again whenever it is read. */
export async function migrateMomentContentBeforeUnlock(batchSize = DEFAULT_BATCH_SIZE) {
  const started = performance.now()
  const skipped = getDatabase()
    .prepare<[], number>(`select count(*) from moments where deleted_at is null and not (${UNCONVERTED})`)
    .pluck()
    .get() as number
  const nextBatch = getDatabase().prepare<[string, number], Candidate>(`
    select id, description from moments where ${UNCONVERTED} and id > ? order by id limit ?`)
  const result = { converted: 0, skipped, failed: 0, batches: 0 }
  let last = ''
  for (;;) {
    const candidates = nextBatch.all(last, batchSize)
    if (candidates.length === 0) break
    last = candidates.at(-1)?.id ?? last
    result.batches++
    addTo(result, await convertBatch(candidates))
  }
  const durationMs = Math.round(performance.now() - started)
  log.info('Moment content migration completed', { ...result, durationMs })
  return { ...result, durationMs }
}

/** Moments that sync has brought, of which older devices may have written some. */
export async function migratePulledMomentContent(ids: string[]): Promise<Conversions> {
  const asked = [...new Set(ids)].filter(Boolean)
  const select = getDatabase().prepare<[string], Candidate>(`
    select id, description from moments where ${UNCONVERTED} and id in (select value from json_each(?))`)
  const result = { converted: 0, failed: 0 }
  for (let start = 0; start < asked.length; start += DEFAULT_BATCH_SIZE) {
    const slice = asked.slice(start, start + DEFAULT_BATCH_SIZE)
    addTo(result, await convertBatch(select.all(JSON.stringify(slice))))
  }
  if (result.converted + result.failed > 0) log.info('Pulled moment content converted', result)
  return result
}

/** Others have their turn before each batch. What they write or delete is newer, and stays as it is. */
async function convertBatch(candidates: Candidate[]): Promise<Conversions> {
  const texts: (Candidate & { content: string })[] = []
  for (const candidate of candidates) {
    const content = convertLegacyMomentDescription(candidate.description)
    if (content !== null) texts.push({ ...candidate, content })
    else log.warn('Moment content conversion skipped', { momentId: candidate.id, reason: 'malformed_block_json' })
  }
  await nextTurn()
  const failed = candidates.length - texts.length
  if (texts.length === 0) return { converted: 0, failed }

  const now = nextWriteTime()
  const setContent = getDatabase().prepare(`
    update moments set content = @content, updated_at = @now, sync_status = 'dirty'
    where id = @id and description = @description and ${UNCONVERTED}`)
  // The trigger on moments does not watch `content`.
  const logChange = getDatabase().prepare(`
    insert into change_logs (table_name, entity_id, entry_id, moment_id, action)
    select 'moments', id, entry_id, id, 'upsert' from moments where id = ?`)
  const converted = getDatabase().transaction(() => {
    const written = texts.filter((text) => setContent.run({ ...text, now }).changes === 1)
    for (const { id } of written) logChange.run(id)
    return written.length
  })()
  if (converted > 0) notifyLocalWrite('moment content conversion')
  return { converted, failed }
}

function addTo(total: Conversions, { converted, failed }: Conversions) {
  total.converted += converted
  total.failed += failed
}
