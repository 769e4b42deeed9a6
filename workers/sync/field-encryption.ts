/**
 * Encrypts and decrypts the fields of rows. Each ciphertext is bound to its user, table, row and field. If somebody
 * moves it to another row on the backend, it can't be decrypted any more.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { decodeByteaHex } from '#services/crypto/encoding.ts'
import { decryptWithDEK, encryptWithDEK, isV2Envelope } from '#services/crypto/envelope.ts'
import { encryptedFieldsOf } from './encrypted-fields.ts'

export interface RemoteRow {
  id: string
  user_id: string
  updated_at: string
  deleted_at: string | null
  [column: string]: unknown
}

/** The user whose journal it is, and the key that encrypts it. */
export interface JournalOwner {
  userId: string
  dek: Buffer
}

type IdentifiedRow = Pick<RemoteRow, 'id' | 'user_id'> & Record<string, unknown>

/** Encrypts the fields of a row that the backend must not read. Fields that are null or missing stay so. */
export function encryptRecordFields<Row extends IdentifiedRow>(table: SyncedTable, row: Row, owner: JournalOwner): Row {
  const encrypted: IdentifiedRow = { ...row }
  for (const field of encryptedFieldsOf(table)) {
    const value = row[field]
    if (value === null || value === undefined) continue
    const text = typeof value === 'string' ? value : JSON.stringify(value)
    encrypted[field] = encryptWithDEK(text, owner.dek, getEncryptionContext(table, row, field, owner))
  }
  return encrypted as Row
}

/** Returns the text of an encrypted field. Throws if it can't be decrypted. Empty fields were never encrypted. */
export function decryptField(table: SyncedTable, row: IdentifiedRow, field: string, owner: JournalOwner): string {
  const value = row[field]
  if (typeof value !== 'string') throw new Error('[Crypto] Invalid encrypted field')
  if (decodeByteaHex(value) === '') return ''
  return decryptWithDEK(value, owner.dek, getEncryptionContext(table, row, field, owner))
}

function getEncryptionContext(table: SyncedTable, row: IdentifiedRow, field: string, { userId }: JournalOwner) {
  if (row.user_id !== userId || typeof row.id !== 'string') {
    throw new Error('[Crypto] Invalid record ownership or identity')
  }
  return { userId, tableName: table, recordId: row.id, fieldName: field }
}

export interface CiphertextMigration {
  /** The ciphertext that is on the backend now, by field. */
  expected: Record<string, string>
  /** The same texts, encrypted in the current format. */
  replacements: Record<string, string>
}

/**
 * Re-encrypts the fields of a row that still have an older format. A field that can't be decrypted is left as it is,
 * since another device may still have its text.
 */
export function prepareCiphertextMigration(
  table: SyncedTable,
  row: RemoteRow,
  owner: JournalOwner,
): CiphertextMigration {
  const migration: CiphertextMigration = { expected: {}, replacements: {} }
  for (const field of encryptedFieldsOf(table)) {
    const value = row[field]
    if (typeof value !== 'string') continue
    try {
      if (isV2Envelope(value)) continue
      const text = decryptField(table, row, field, owner)
      migration.expected[field] = value
      migration.replacements[field] = encryptWithDEK(text, owner.dek, getEncryptionContext(table, row, field, owner))
    } catch {
      // Skip this field: one damaged text must not stop the update of the whole journal.
    }
  }
  return migration
}
