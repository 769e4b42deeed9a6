/**
 * The recovery marker: a file that exists while the journal on this device is being replaced by the backend's copy. If
 * this is interrupted, the marker tells the next start that the journal is incomplete.
 *
 * The marker is written before the old journal is deleted, and deleted when everything is restored.
 */

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { writeFileAtomically } from '../atomic-file.ts'
import { getDatabaseRecoveryMarkerPath } from '../paths.ts'

export interface DatabaseRecoveryMarker {
  version: 1
  userId: string
  createdAt: string
}

/**
 * Returns null if there is no marker. Throws an error if the marker is damaged, because null would mean that the
 * journal on this device is complete.
 */
export function readDatabaseRecoveryMarker(): DatabaseRecoveryMarker | null {
  const path = getDatabaseRecoveryMarkerPath()
  if (!existsSync(path)) return null
  return validateMarker(JSON.parse(readFileSync(path, 'utf8')))
}

function validateMarker(value: unknown): DatabaseRecoveryMarker {
  const { version, userId, createdAt } = (value ?? {}) as Record<string, unknown>
  const isValid =
    version === 1 &&
    typeof userId === 'string' &&
    userId !== '' &&
    typeof createdAt === 'string' &&
    !Number.isNaN(Date.parse(createdAt))
  if (!isValid) throw new Error('Database recovery marker is invalid')
  return value as DatabaseRecoveryMarker
}

/**
 * Marks this user's journal as incomplete until it is restored. If the restore is interrupted, the next unlock
 * continues it.
 */
export function writeDatabaseRecoveryMarker(userId: string): DatabaseRecoveryMarker {
  if (!userId) throw new Error('Recovery marker requires a user ID')
  const existing = readDatabaseRecoveryMarker()
  if (existing && existing.userId !== userId) throw new Error('Database recovery marker belongs to another user')
  if (existing) return existing
  const marker: DatabaseRecoveryMarker = { version: 1, userId, createdAt: new Date().toISOString() }
  writeFileAtomically(getDatabaseRecoveryMarkerPath(), JSON.stringify(marker))
  return marker
}

export function removeDatabaseRecoveryMarker(): void {
  rmSync(getDatabaseRecoveryMarkerPath())
}
