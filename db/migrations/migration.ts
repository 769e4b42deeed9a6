/** One step of the file's schema. Once released, a migration never changes: files out there were built by it. */
export interface Migration {
  /** `user_version` of a file to which this and all earlier migrations have been applied. */
  version: number
  tag: string
  /** One complete SQL statement each. Trigger bodies hold semicolons, so nothing may ever split or join these. */
  statements: string[]
}

export class MigrationApplyError extends Error {
  override name = 'MigrationApplyError'

  constructor(
    readonly version: number,
    readonly tag: string,
    /** Counted from 0. */
    readonly statementIndex: number,
    cause: unknown,
  ) {
    super(
      `Migration ${tag} failed at statement #${statementIndex}: ${cause instanceof Error ? cause.message : String(cause)}`,
      { cause },
    )
  }
}

/** The file was written by a newer build than this one. */
export class MigrationCompatibilityError extends Error {
  override name = 'MigrationCompatibilityError'
}

/** What every synced table has. */
export const syncColumns = `
    updated_at text not null,
    deleted_at text,
    sync_status text not null default 'dirty'`
