/** Renews on the backend what earlier versions encrypted in another form, and then looks again whether any of it is left. */

import { isTooMuchAtOnce } from '#services/backend/client.ts'
import type { SyncTableConfig } from '#shared/sync-tables.ts'
import { encryptedFieldsOf, encryptedTables } from './encrypted-fields.ts'
import { type CiphertextMigration, prepareCiphertextMigration, type RemoteRow } from './field-encryption.ts'
import { inParallel } from './in-parallel.ts'
import { pagesAhead, readInPortions } from './pages-ahead.ts'
import { assertKeyOpensJournal, type SyncSession } from './session.ts'

const PAGE_SIZE = 200
const ROWS_AT_ONCE = 8
const MAX_CONFLICT_RETRIES = 3

export async function upgradeRemoteCiphertext(
  session: SyncSession,
  onProgress: (processed: number) => void,
): Promise<void> {
  await assertKeyOpensJournal(session)
  let processed = 0
  for (const isVerifying of [false, true]) {
    for (const table of encryptedTables) {
      for await (const page of pagesAhead(PAGE_SIZE, createReader(session, table))) {
        if (!isVerifying) await inParallel(page, ROWS_AT_ONCE, (row) => renew(session, table, row))
        else if (page.some((row) => needsRenewal(prepareCiphertextMigration(table.name, row, session)))) {
          throw new Error('Orvale update verification is incomplete')
        }
        processed += page.length
        onProgress(processed) // each one reaches every window
      }
    }
  }
}

const needsRenewal = ({ replacements }: CiphertextMigration) => Object.keys(replacements).length > 0

/**
 * Answers how to read a table page by page, and of it only rows with something of an older form: a device that begins with an
 * update has just read all the others. Where a table is too long for the backend to look through at once, all of it comes.
 */
function createReader({ client, userId }: SyncSession, table: SyncTableConfig) {
  const isOlder = encryptedFieldsOf(table.name).map((field) => `${field}.not.like."OV2:*"`)
  let canLookThrough = true
  async function request(last: RemoteRow | null, limit: number) {
    const all = client.from(table.name).select(table.pullColumns).eq('user_id', userId)
    const rows = canLookThrough ? all.or(isOlder.join()) : all
    const answer = await (last ? rows.gt('id', last.id) : rows).order('id').limit(limit).retry(false)
    if (!canLookThrough || !isTooMuchAtOnce(answer.error)) return answer
    canLookThrough = false
    return request(last, limit)
  }
  return (last: RemoteRow | null) =>
    readInPortions(PAGE_SIZE, last, request).catch((error) => {
      throw new Error('Could not read records for Orvale update', { cause: error })
    })
}

/** Other devices may write the row meanwhile. Then it is read again. */
async function renew(session: SyncSession, table: SyncTableConfig, row: RemoteRow): Promise<void> {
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
    current = await readAgain(session, table, current.id)
  }
}

async function readAgain({ client, userId }: SyncSession, table: SyncTableConfig, id: string) {
  const row = client.from(table.name).select(table.pullColumns).eq('user_id', userId).eq('id', id)
  const { data, error } = await row.limit(1).retry(false)
  if (error) throw new Error('Could not refresh Orvale records', { cause: error })
  return (data as unknown as RemoteRow[])[0]
}
