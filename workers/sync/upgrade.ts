/** Replaces ciphertext on the backend that has an older format, and then checks that none of it is left. */

import { isTooMuchAtOnce } from '#services/backend/client.ts'
import type { SyncTableConfig } from '#shared/sync-tables.ts'
import { encryptedFieldsOf, encryptedTables } from './encrypted-fields.ts'
import { type CiphertextMigration, prepareCiphertextMigration, type RemoteRow } from './field-encryption.ts'
import { inParallel } from './in-parallel.ts'
import { prefetchPages, readInPortions } from './paging.ts'
import { assertKeyDecryptsJournal, type SyncSession } from './session.ts'

const PAGE_SIZE = 200
const ROWS_AT_ONCE = 8
const MAX_CONFLICT_RETRIES = 3

export async function upgradeRemoteCiphertext(
  session: SyncSession,
  onProgress: (processed: number) => void,
): Promise<void> {
  await assertKeyDecryptsJournal(session)
  let processed = 0
  for (const isVerifying of [false, true]) {
    for (const table of encryptedTables) {
      for await (const page of prefetchPages(PAGE_SIZE, createPageReader(session, table))) {
        if (!isVerifying) await inParallel(page, ROWS_AT_ONCE, (row) => reencryptRow(session, table, row))
        else if (page.some((row) => hasOldCiphertext(prepareCiphertextMigration(table.name, row, session)))) {
          throw new Error('Orvale update verification is incomplete')
        }
        processed += page.length
        onProgress(processed) // only once a page, since each call notifies all windows
      }
    }
  }
}

const hasOldCiphertext = ({ replacements }: CiphertextMigration) => Object.keys(replacements).length > 0

/**
 * Returns a function that reads a table page by page, but only the rows with ciphertext in an older format. A new
 * device has just pulled all the others. If the table is too long for the backend to filter it in time, the function
 * reads all rows.
 */
function createPageReader({ client, userId }: SyncSession, table: SyncTableConfig) {
  const oldFormatFilters = encryptedFieldsOf(table.name).map((field) => `${field}.not.like."OV2:*"`)
  let canFilter = true
  async function request(last: RemoteRow | null, limit: number) {
    const allRows = client.from(table.name).select(table.pullColumns).eq('user_id', userId)
    const rows = canFilter ? allRows.or(oldFormatFilters.join()) : allRows
    const answer = await (last ? rows.gt('id', last.id) : rows).order('id').limit(limit).retry(false)
    if (!canFilter || !isTooMuchAtOnce(answer.error)) return answer
    canFilter = false
    return request(last, limit)
  }
  return (last: RemoteRow | null) =>
    readInPortions(PAGE_SIZE, last, request).catch((error) => {
      throw new Error('Could not read records for Orvale update', { cause: error })
    })
}

/** Encrypts the old fields of a row again. If another device changes the row meanwhile, it is read once more. */
async function reencryptRow(session: SyncSession, table: SyncTableConfig, row: RemoteRow): Promise<void> {
  let current: RemoteRow | undefined = row
  for (let attempt = 0; current; attempt++) {
    const { expected, replacements } = prepareCiphertextMigration(table.name, current, session)
    if (Object.keys(replacements).length === 0) return
    const { data, error } = await session.client.rpc('orvale_migrate_ciphertext', {
      p_table_name: table.name,
      p_record_id: current.id,
      p_expected_updated_at: current.updated_at,
      p_expected_fields: expected,
      p_new_fields: replacements,
    })
    if (error) throw new Error('Could not update Orvale records', { cause: error })
    if (data === 'updated' || data === 'missing') return
    if (data !== 'conflict' || attempt === MAX_CONFLICT_RETRIES) throw new Error('Orvale update needs another attempt')
    current = await refetchRow(session, table, current.id)
  }
}

async function refetchRow({ client, userId }: SyncSession, table: SyncTableConfig, id: string) {
  const row = client.from(table.name).select(table.pullColumns).eq('user_id', userId).eq('id', id)
  const { data, error } = await row.limit(1).retry(false)
  if (error) throw new Error('Could not refresh Orvale records', { cause: error })
  return (data as unknown as RemoteRow[])[0]
}
