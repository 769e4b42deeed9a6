import { firstMigrations } from './0000-0013.ts'
import { laterMigrations } from './0014-0036.ts'
import type { Migration } from './migration.ts'

/** All migrations, in their order. They create the schema of a new journal, and update journals of earlier versions. */
export const MIGRATIONS: readonly Migration[] = [...firstMigrations, ...laterMigrations]
