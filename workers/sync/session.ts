/** What everything in a cycle works with: the journal here, the one on the backend, and the key that opens both. */

import { type BackendClient, createBackendClient } from '#services/backend/client.ts'
import { FatalSyncError } from '#services/backend/errors.ts'
import { hexToBytes } from '#services/crypto/encoding.ts'
import type { SyncWorkerInit, SyncWorkerMode } from '#services/sync/worker-messages.ts'
import { encryptedFieldsOf, encryptedTables } from './encrypted-fields.ts'
import { decryptField, type Owner, type RemoteRow } from './field-encryption.ts'
import type { Journal } from './journal.ts'
import { readInPortions } from './pages-ahead.ts'

/** A photo may take its time on a slow line. */
const FILE_TIMEOUT_MS = 10 * 60_000
const ATTACHMENT_BUCKET = 'entry-attachments'

export interface SyncSession extends Owner {
  mode: SyncWorkerMode
  journal: Journal
  client: BackendClient
  files: ReturnType<BackendClient['storage']['from']>
  attachmentsDir: string
  /** `performance.now()` when the cycle began. */
  startedAt: number
  /** `performance.now()` when its first photo was about to travel. */
  photosSince?: number
  /** Images whose rows have travelled, while their files could not. No pull brings them again, so they are pushed anew. */
  imagesToRepeat: string[]
  /** Something that the backend holds has opened with this key. */
  isKeyProven: boolean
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
    imagesToRepeat: [],
    isKeyProven: false,
  }
}

const PROOF_ROWS = 50

/**
 * Asked when a field does not open. One damaged text must not keep anybody from all others; but if nothing opens, the key
 * is the wrong one, and whatever this device pushed would be lost to the others.
 */
export async function assertKeyOpensJournal(session: SyncSession): Promise<void> {
  if (session.isKeyProven) return
  let isAnythingThere = false
  for (const { name: table } of encryptedTables) {
    const fields = encryptedFieldsOf(table)
    const newest = await readInPortions<RemoteRow>(PROOF_ROWS, null, (last, limit) => {
      const columns = `id,user_id,updated_at,${fields.join(',')}`
      const rows = session.client.from(table).select(columns).eq('user_id', session.userId)
      const rest = last ? rows.lt('updated_at', last.updated_at) : rows
      return rest.order('updated_at', { ascending: false }).limit(limit).retry(false)
    })
    for (const row of newest) {
      for (const field of fields.filter((name) => row[name])) {
        isAnythingThere = true
        if (doesOpen(() => decryptField(table, row, field, session))) {
          session.isKeyProven = true
          return
        }
      }
    }
  }
  if (isAnythingThere) throw new FatalSyncError('Nothing of this journal opens with its key')
}

function doesOpen(decrypt: () => string): boolean {
  try {
    decrypt()
    return true
  } catch {
    return false
  }
}
