/*
 * Clears away what a half-applied migration left behind, so that a second attempt can succeed.
 * `applyWithRepair` asks for a repair only after the first attempt has failed, and the repair
 * shares one transaction with the migration's statements, so an error in either undoes both. Each
 * step checks what exists, so a step that is already done changes nothing.
 */
import type { Connection } from './open-encrypted-database.ts'
import { columnExists, tableExists } from './schema.ts'

/**
 * Some databases already contain a part of a migration, and the migration fails because of this. A repair restores the
 * schema that the migration expects, so that the migration can run from its first statement. The keys are the versions
 * of the migrations.
 */
export const MIGRATION_REPAIRS: Record<number, (connection: Connection) => void> = {
  15: repairPostV017Schema,
  16: repairMomentFts,
  23: repairReflectionFts,
}

/**
 * Each of these tables must exist, or the repair for version 15 stops with an error.
 */
const TABLES_WITH_USER = [
  'monthly_syntheses',
  'settings',
  'moments',
  'chat_messages',
  'chats',
  'entries',
  'entry_analysis',
  'pinned_items',
  'quotes',
  'relations',
  'threads',
]

function repairPostV017Schema(connection: Connection) {
  repairReflectionFts(connection)
  repairMomentFts(connection)
  connection.exec(`
    drop table if exists moment_embeddings;
    drop table if exists syntheses;
    drop index if exists monthly_syntheses_month_active_key;
    drop index if exists monthly_syntheses_month_idx;
    drop index if exists settings_local_scope_unique;`)

  // SQLite refuses to drop a column that an index still uses, so the indexes have to go first.
  dropColumnIfPresent(connection, 'settings', 'local_scope')
  dropColumnIfPresent(connection, 'moments', 'content')
  dropColumnIfPresent(connection, 'moments', 'significance')
  for (const table of TABLES_WITH_USER) addColumnIfMissing(connection, table, 'user_id', 'text')
  addColumnIfMissing(connection, 'monthly_syntheses', 'source_fingerprint', 'text')

  // These indexes need the `user_id` column from above. Rows with a null `user_id` don't violate
  // the unique ones, because SQLite treats nulls as distinct.
  connection.exec(`
    create unique index if not exists monthly_syntheses_user_month_active_key
      on monthly_syntheses (user_id, month_key) where deleted_at is null;
    create index if not exists monthly_syntheses_user_month_idx on monthly_syntheses (user_id, month_key);
    create unique index if not exists settings_user_id_unique on settings (user_id);`)
}

function repairMomentFts(connection: Connection) {
  dropFullTextIndex(connection, 'moments_fts')
}

function repairReflectionFts(connection: Connection) {
  dropFullTextIndex(connection, 'chat_messages_fts')
  dropFullTextIndex(connection, 'chats_fts')
}

/**
 * The triggers belong to other tables and would outlive the index, for example `trg_chats_fts_ai`
 * for `chats_fts`.
 */
function dropFullTextIndex(connection: Connection, index: string) {
  connection.exec(`
    drop trigger if exists trg_${index}_ai;
    drop trigger if exists trg_${index}_ad;
    drop trigger if exists trg_${index}_au;
    drop table if exists ${index};`)
}

function addColumnIfMissing(connection: Connection, table: string, column: string, declaration: string) {
  requireTable(connection, table)
  if (!columnExists(connection, table, column)) connection.exec(`alter table ${table} add ${column} ${declaration}`)
}

function dropColumnIfPresent(connection: Connection, table: string, column: string) {
  requireTable(connection, table)
  if (columnExists(connection, table, column)) connection.exec(`alter table ${table} drop column ${column}`)
}

/**
 * Without this check, `dropColumnIfPresent` would silently skip a missing table, because
 * `columnExists` returns false for it.
 */
function requireTable(connection: Connection, table: string) {
  if (!tableExists(connection, table)) {
    throw new Error(`Cannot repair migration: required table ${table} is missing`)
  }
}
