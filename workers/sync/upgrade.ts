/** Re-encrypts everything on the backend that has an older encryption format, and then checks that nothing is left. */

import { shouldRetryWithFewerRows } from '#services/backend/client.ts'
import type { SyncTableConfig } from '#shared/sync-tables.ts'
import { encryptedFieldsOf, encryptedTables } from './encrypted-fields.ts'
import { prepareCiphertextMigration, type RemoteRow } from './field-encryption.ts'
import { forEachInParallel } from './for-each-in-parallel.ts'
import { prefetchPages, readPage } from './paging.ts'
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
  async function forEachPage(work: (table: SyncTableConfig, page: RemoteRow[]) => void | Promise<void>) {
    for (const table of encryptedTables) {
      for await (const page of prefetchPages(PAGE_SIZE, createPageReader(session, table))) {
        await work(table, page)
        processed += page.length
        onProgress(processed) // only once for each page, because each call notifies all windows
      }
    }
  }
  await forEachPage((table, page) => forEachInParallel(page, ROWS_AT_ONCE, (row) => reencryptRow(session, table, row)))
  await forEachPage((table, page) => assertNoOldCiphertext(session, table, page))
}

/**
 * Throws if a row still has a field that is encrypted in an older format. Ignores fields that can't be decrypted,
 * because they can't be encrypted again either.
 */
function assertNoOldCiphertext(session: SyncSession, table: SyncTableConfig, page: RemoteRow[]): void {
  for (const row of page) {
    const { replacements } = prepareCiphertextMigration(table.name, row, session)
    if (Object.keys(replacements).length > 0) throw new Error('Orvale update verification is incomplete')
  }
}

/**
 * Returns a function that reads the rows with ciphertext in an older format, page by page. The backend filters the
 * rows, because reading all of them would take as long as the first pull. If the table is too long to be filtered in
 * time, the function reads all rows.
 */
function createPageReader({ client, userId }: SyncSession, table: SyncTableConfig) {
  const oldFormatFilter = encryptedFieldsOf(table.name)
    .map((field) => `${field}.not.like."OV2:*"`)
    .join()
  const selectAllRows = () => client.from(table.name).select(table.pullColumns).eq('user_id', userId)
  const selectOldFormatRows = () => selectAllRows().or(oldFormatFilter)
  const requestPage = (rows: ReturnType<typeof selectAllRows>, previousRow: RemoteRow | null, limit: number) =>
    (previousRow ? rows.gt('id', previousRow.id) : rows).order('id').limit(limit).retry(false)

  let isFilterTooSlow = false
  async function request(previousRow: RemoteRow | null, limit: number) {
    if (!isFilterTooSlow) {
      const response = await requestPage(selectOldFormatRows(), previousRow, limit)
      isFilterTooSlow = shouldRetryWithFewerRows(response.error)
      if (!isFilterTooSlow) return response
    }
    return requestPage(selectAllRows(), previousRow, limit)
  }
  return (previousRow: RemoteRow | null) =>
    readPage(PAGE_SIZE, previousRow, request).catch((error) => {
      throw new Error('Could not read records for Orvale update', { cause: error })
    })
}

/**
 * Re-encrypts the fields of a row that have an older format. If another device has changed the row, it is fetched
 * again.
 */
async function reencryptRow(session: SyncSession, table: SyncTableConfig, row: RemoteRow): Promise<void> {
  let current: RemoteRow | undefined = row
  for (let retries = 0; current; retries++) {
    const { expected, replacements } = prepareCiphertextMigration(table.name, current, session)
    if (Object.keys(replacements).length === 0) return
    const { data: outcome, error } = await session.client.rpc('orvale_migrate_ciphertext', {
      p_table_name: table.name,
      p_record_id: current.id,
      p_expected_updated_at: current.updated_at,
      p_expected_fields: expected,
      p_new_fields: replacements,
    })
    if (error) throw new Error('Could not update Orvale records', { cause: error })
    if (outcome === 'updated' || outcome === 'missing') return
    if (outcome !== 'conflict' || retries === MAX_CONFLICT_RETRIES) {
      throw new Error('Orvale update needs another attempt')
    }
    current = await fetchRow(session, table, current.id)
  }
}

/** Returns undefined if the backend doesn't have the row any more. */
async function fetchRow({ client, userId }: SyncSession, table: SyncTableConfig, id: string) {
  const rows = client.from(table.name).select(table.pullColumns).eq('user_id', userId).eq('id', id)
  const { data, error } = await rows.limit(1).retry(false)
  if (error) throw new Error('Could not refresh Orvale records', { cause: error })
  return (data as unknown as RemoteRow[])[0]
}
