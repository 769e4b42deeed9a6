import { firstMigrations } from './0000-0013.ts'
import { laterMigrations } from './0014-0036.ts'
import type { Migration } from './migration.ts'

/** Builds the file from nothing and brings files of earlier versions up to date. */
export const MIGRATIONS: readonly Migration[] = [...firstMigrations, ...laterMigrations]
