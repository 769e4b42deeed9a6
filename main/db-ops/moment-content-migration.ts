/**
 * Converts the `description` of older moments to Markdown and stores it as their `content`. The `description` is kept.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MomentRow } from '#db/records/memory.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getDatabase } from '../db/connection.ts'
import { convertLegacyMomentDescription } from './legacy-description-conversion.ts'
import { nextWriteTime, notifyLocalWrite } from './records.ts'

const log = createLogger('MomentContentMigration')

const DEFAULT_BATCH_SIZE = 100
const IS_UNCONVERTED = 'deleted_at is null and content is null and description is not null'

type UnconvertedMoment = Pick<MomentRow, 'id'> & { description: string }
type ConvertedMoment = UnconvertedMoment & { content: string }

interface ConversionCounts {
  converted: number
  failed: number
}

/**
 * Converts the descriptions of all older moments to Markdown. If this fails for a moment, it is tried again each time
 * the moment is read.
 */
export async function migrateMomentContentBeforeUnlock(batchSize = DEFAULT_BATCH_SIZE) {
  const startTime = performance.now()
  const skipped = getDatabase()
    .prepare<[], number>(`select count(*) from moments where deleted_at is null and not (${IS_UNCONVERTED})`)
    .pluck()
    .get() as number
  const selectBatch = getDatabase().prepare<[string, number], UnconvertedMoment>(`
    select id, description from moments where ${IS_UNCONVERTED} and id > ? order by id limit ?`)
  const result = { converted: 0, skipped, failed: 0, batches: 0 }
  let lastId = ''
  for (;;) {
    const moments = selectBatch.all(lastId, batchSize)
    if (moments.length === 0) break
    lastId = moments.at(-1)?.id ?? lastId
    result.batches++
    addCounts(result, await convertBatch(moments))
  }
  const durationMs = Math.round(performance.now() - startTime)
  log.info('Moment content migration completed', { ...result, durationMs })
  return { ...result, durationMs }
}

/**
 * Creates the Markdown `content` of these moments if it is missing. Sync calls this for pulled moments, because devices
 * with an older version write only a `description`.
 */
export async function migratePulledMomentContent(ids: string[]): Promise<ConversionCounts> {
  const uniqueIds = [...new Set(ids)].filter(Boolean)
  const select = getDatabase().prepare<[string], UnconvertedMoment>(`
    select id, description from moments where ${IS_UNCONVERTED} and id in (select value from json_each(?))`)
  const result = { converted: 0, failed: 0 }
  for (let start = 0; start < uniqueIds.length; start += DEFAULT_BATCH_SIZE) {
    const batchIds = uniqueIds.slice(start, start + DEFAULT_BATCH_SIZE)
    addCounts(result, await convertBatch(select.all(JSON.stringify(batchIds))))
  }
  if (result.converted + result.failed > 0) log.info('Pulled moment content converted', result)
  return result
}

/**
 * Converts the descriptions of some moments to Markdown, and then stores the texts. Moments that are changed or deleted
 * between these two steps are not overwritten.
 */
async function convertBatch(moments: UnconvertedMoment[]): Promise<ConversionCounts> {
  const convertedMoments: ConvertedMoment[] = []
  for (const moment of moments) {
    const content = convertLegacyMomentDescription(moment.description)
    if (content !== null) convertedMoments.push({ ...moment, content })
    else log.warn('Moment content conversion skipped', { momentId: moment.id, reason: 'malformed_block_json' })
  }
  await nextTurn()
  const storedCount = convertedMoments.length > 0 ? storeConvertedMoments(convertedMoments) : 0
  return { converted: storedCount, failed: moments.length - convertedMoments.length }
}

/** Stores the converted texts and returns their number. Skips moments that have changed since they were read. */
function storeConvertedMoments(moments: ConvertedMoment[]): number {
  const now = nextWriteTime()
  const setContent = getDatabase().prepare(`
    update moments set content = @content, updated_at = @now, sync_status = 'dirty'
    where id = @id and description = @description and ${IS_UNCONVERTED}`)
  // Write to the change log here, because the trigger on `moments` ignores changes of `content`.
  const logChange = getDatabase().prepare(`
    insert into change_logs (table_name, entity_id, entry_id, moment_id, action)
    select 'moments', id, entry_id, id, 'upsert' from moments where id = ?`)
  let storedCount = 0
  getDatabase().transaction(() => {
    for (const moment of moments) {
      const isStored = setContent.run({ ...moment, now }).changes === 1
      if (!isStored) continue
      logChange.run(moment.id)
      storedCount++
    }
  })()
  if (storedCount > 0) notifyLocalWrite('moment content conversion')
  return storedCount
}

function addCounts(total: ConversionCounts, { converted, failed }: ConversionCounts) {
  total.converted += converted
  total.failed += failed
}
