/** What every step of a sync cycle needs: the journal on this device, the one on the backend, and the key. */

import { type BackendClient, createBackendClient } from '#services/backend/client.ts'
import { FatalSyncError } from '#services/backend/errors.ts'
import { hexToBytes } from '#services/crypto/encoding.ts'
import type { SyncWorkerInit, SyncWorkerMode } from '#services/sync/worker-messages.ts'
import { encryptedFieldsOf, encryptedTables } from './encrypted-fields.ts'
import { decryptField, type JournalOwner, type RemoteRow } from './field-encryption.ts'
import type { Journal } from './journal-client.ts'
import { readInPortions } from './paging.ts'

/** A photo can take minutes over a slow connection. */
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
  /** `performance.now()` when the cycle began to transfer photos. */
  photosStartedAt?: number
  /** Images whose rows have been synced, but not their files. No pull brings them again, so they are pushed again. */
  imagesToPushAgain: string[]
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
    imagesToPushAgain: [],
    isKeyVerified: false,
  }
}

const KEY_CHECK_ROWS = 50

/**
 * Throws if the key can't decrypt anything that the backend has. Call this when a field can't be decrypted. A single
 * damaged text must not stop sync, but with a wrong key, no other device could read what this one pushes.
 */
export async function assertKeyDecryptsJournal(session: SyncSession): Promise<void> {
  if (session.isKeyVerified) return
  let hasCiphertext = false
  for (const { name: table } of encryptedTables) {
    const fields = encryptedFieldsOf(table)
    const newest = await readInPortions<RemoteRow>(KEY_CHECK_ROWS, null, (last, limit) => {
      const columns = `id,user_id,updated_at,${fields.join(',')}`
      const rows = session.client.from(table).select(columns).eq('user_id', session.userId)
      const rest = last ? rows.lt('updated_at', last.updated_at) : rows
      return rest.order('updated_at', { ascending: false }).limit(limit).retry(false)
    })
    for (const row of newest) {
      for (const field of fields.filter((name) => row[name])) {
        hasCiphertext = true
        if (canDecrypt(() => decryptField(table, row, field, session))) {
          session.isKeyVerified = true
          return
        }
      }
    }
  }
  if (hasCiphertext) throw new FatalSyncError('Nothing of this journal opens with its key')
}

function canDecrypt(decrypt: () => string): boolean {
  try {
    decrypt()
    return true
  } catch {
    return false
  }
}
