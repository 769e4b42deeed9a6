/**
 * "database-recovery.json", beside the journal's folder: the local journal is being replaced by the backend's copy. It is
 * written before anything is deleted and goes only after a complete restore, so that no start takes half a journal for a
 * whole one.
 */

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { writeFileAtomically } from '../atomic-file.ts'
import { getDatabaseRecoveryMarkerPath } from '../paths.ts'

export interface DatabaseRecoveryMarker {
  version: 1
  userId: string
  createdAt: string
}

/** Null without a marker. One that can't be read is an error: nobody can tell what it guards. */
export function readDatabaseRecoveryMarker(): DatabaseRecoveryMarker | null {
  const path = getDatabaseRecoveryMarkerPath()
  return existsSync(path) ? validateMarker(JSON.parse(readFileSync(path, 'utf8'))) : null
}

function validateMarker(value: unknown): DatabaseRecoveryMarker {
  const { version, userId, createdAt } = (value ?? {}) as Record<string, unknown>
  const valid =
    version === 1 &&
    typeof userId === 'string' &&
    userId !== '' &&
    typeof createdAt === 'string' &&
    !Number.isNaN(Date.parse(createdAt))
  if (!valid) throw new Error('Database recovery marker is invalid')
  return value as DatabaseRecoveryMarker
}

/** Answers the marker that lies there afterwards: one of the same user stays as it is. */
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
