/**
 * A change of the database's schema. Never change a migration that has been released, because existing journals were
 * built by it.
 */
export interface Migration {
  /** The `user_version` of a database after this migration. */
  version: number
  tag: string
  /**
   * Complete SQL statements. Don't write them as one text that is split at the semicolons, because triggers contain
   * semicolons, too.
   */
  statements: string[]
}

export class MigrationApplyError extends Error {
  override name = 'MigrationApplyError'

  constructor(
    readonly version: number,
    readonly tag: string,
    readonly statementIndex: number,
    cause: unknown,
  ) {
    super(
      `Migration ${tag} failed at statement #${statementIndex}: ${cause instanceof Error ? cause.message : String(cause)}`,
      { cause },
    )
  }
}

/** Thrown if a newer version of the program has already changed the database. */
export class MigrationCompatibilityError extends Error {
  override name = 'MigrationCompatibilityError'
}

/** SQL for the columns that every synced table has. */
export const syncColumns = `
    updated_at text not null,
    deleted_at text,
    sync_status text not null default 'dirty'`
