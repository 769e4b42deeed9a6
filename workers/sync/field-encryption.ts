/**
 * The fields of a row, each sealed for its own place: a text that somebody moves to another row, field or user on the
 * backend doesn't open there.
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

/** Whose journal it is, and what opens it. */
export interface Owner {
  userId: string
  dek: Buffer
}

type Identified = Pick<RemoteRow, 'id' | 'user_id'> & Record<string, unknown>

/** Columns that the row doesn't have are left out. */
export function encryptRecordFields<Row extends Identified>(table: SyncedTable, row: Row, owner: Owner): Row {
  const encrypted: Identified = { ...row }
  for (const field of encryptedFieldsOf(table)) {
    const value = row[field]
    if (value === null || value === undefined) continue
    const text = typeof value === 'string' ? value : JSON.stringify(value)
    encrypted[field] = encryptWithDEK(text, owner.dek, contextOf(table, row, field, owner))
  }
  return encrypted as Row
}

/** Throws for what does not open. An empty text stands for itself. */
export function decryptField(table: SyncedTable, row: Identified, field: string, owner: Owner): string {
  const value = row[field]
  if (typeof value !== 'string') throw new Error('[Crypto] Invalid encrypted field')
  if (decodeByteaHex(value) === '') return ''
  return decryptWithDEK(value, owner.dek, contextOf(table, row, field, owner))
}

function contextOf(table: SyncedTable, row: Identified, field: string, { userId }: Owner) {
  if (row.user_id !== userId || typeof row.id !== 'string') {
    throw new Error('[Crypto] Invalid record ownership or identity')
  }
  return { userId, tableName: table, recordId: row.id, fieldName: field }
}

export interface CiphertextMigration {
  /** The fields as they are stored now. */
  expected: Record<string, string>
  /** The same texts in the present envelope. */
  replacements: Record<string, string>
}

/** Renews the fields of earlier versions. One that does not open stays as it is, for a device that may still have its text. */
export function prepareCiphertextMigration(table: SyncedTable, row: RemoteRow, owner: Owner): CiphertextMigration {
  const migration: CiphertextMigration = { expected: {}, replacements: {} }
  for (const field of encryptedFieldsOf(table)) {
    const value = row[field]
    if (typeof value !== 'string') continue
    try {
      if (isV2Envelope(value)) continue
      const text = decryptField(table, row, field, owner)
      migration.expected[field] = value
      migration.replacements[field] = encryptWithDEK(text, owner.dek, contextOf(table, row, field, owner))
    } catch {
      // One damaged text must not keep the whole journal from being renewed.
    }
  }
  return migration
}
