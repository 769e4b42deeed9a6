/** What every step of a sync cycle needs: access to the journal on this device and on the backend, and the key. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { type BackendClient, createBackendClient } from '#services/backend/client.ts'
import { FatalSyncError } from '#services/backend/errors.ts'
import { hexToBytes } from '#services/crypto/encoding.ts'
import type { SyncWorkerInit, SyncWorkerMode } from '#services/sync/worker-messages.ts'
import { encryptedFieldsOf, encryptedTables } from './encrypted-fields.ts'
import { decryptField, type JournalOwner, type RemoteRow } from './field-encryption.ts'
import type { Journal } from './journal-client.ts'
import { readPage } from './paging.ts'

/** An image can take minutes over a slow connection. */
const FILE_TIMEOUT_MS = 10 * 60_000
const ATTACHMENT_BUCKET = 'entry-attachments'

export interface SyncSession extends JournalOwner {
  mode: SyncWorkerMode
  journal: Journal
  client: BackendClient
  files: ReturnType<BackendClient['storage']['from']>
  attachmentsDir: string
  /** `performance.now()` when the cycle began. */
  startedAt: number
  /**
   * The time at which the cycle has to stop transferring images, as a value of `performance.now()`. Set when the cycle
   * begins to transfer images.
   */
  imageDeadline?: number
  /**
   * Ids of images whose rows are synced, but whose files couldn't be uploaded or deleted on the backend. Their rows
   * become dirty again at the end of the cycle, so that the next cycle tries the files again.
   */
  imageRowsToPushAgain: string[]
  /** Whether the key has already decrypted something from the backend. */
  isKeyVerified: boolean
}

export function openSession(init: SyncWorkerInit, journal: Journal, accessToken: () => string): SyncSession {
  const backend = { url: init.supabaseUrl, publishableKey: init.supabasePublishableKey, accessToken }
  return {
    mode: init.mode,
    userId: init.userId,
    dek: hexToBytes(init.encryptionKey),
    journal,
    client: createBackendClient(backend),
    files: createBackendClient({ ...backend, timeoutMs: FILE_TIMEOUT_MS }).storage.from(ATTACHMENT_BUCKET),
    attachmentsDir: init.attachmentsDir,
    startedAt: performance.now(),
    imageRowsToPushAgain: [],
    isKeyVerified: false,
  }
}

/** The number of rows to check in each table, beginning with the newest. */
const KEY_CHECK_ROWS = 50

/**
 * Throws if the key can decrypt none of the newest texts on the backend. Call this when a field can't be decrypted. If
 * only this field is damaged, sync continues. If the key is wrong, sync must stop, because no other device could read
 * what this one pushes.
 */
export async function assertKeyDecryptsJournal(session: SyncSession): Promise<void> {
  if (session.isKeyVerified) return
  let hasCiphertext = false
  for (const { name: table } of encryptedTables) {
    for (const row of await fetchNewestRows(session, table)) {
      const filledFields = encryptedFieldsOf(table).filter((field) => row[field])
      if (filledFields.length > 0) hasCiphertext = true
      if (filledFields.some((field) => canDecrypt(session, table, row, field))) {
        session.isKeyVerified = true
        return
      }
    }
  }
  if (hasCiphertext) throw new FatalSyncError('Nothing of this journal opens with its key')
}

function fetchNewestRows({ client, userId }: SyncSession, table: SyncedTable): Promise<RemoteRow[]> {
  const columns = ['id', 'user_id', 'updated_at', ...encryptedFieldsOf(table)].join(',')
  return readPage<RemoteRow>(KEY_CHECK_ROWS, null, (previousRow, limit) => {
    const allRows = client.from(table).select(columns).eq('user_id', userId)
    const rows = previousRow ? allRows.lt('updated_at', previousRow.updated_at) : allRows
    return rows.order('updated_at', { ascending: false }).limit(limit).retry(false)
  })
}

function canDecrypt(session: SyncSession, table: SyncedTable, row: RemoteRow, field: string): boolean {
  try {
    decryptField(table, row, field, session)
    return true
  } catch {
    return false
  }
}
