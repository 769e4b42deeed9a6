import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'

/** Runs one statement. Values are always parameters, `$1` and up. */
export type Run = <Row = Record<string, unknown>>(sql: string, values?: unknown[]) => Promise<Row[]>

/** The row of a statement that always answers one. */
export function onlyRow<Row>(rows: Row[]): Row {
  const [row] = rows
  if (row === undefined) throw new Error('A statement answered no row where there is always one.')
  return row
}

export interface Database {
  transaction<Result>(work: (run: Run) => Promise<Result>): Promise<Result>
  close(): Promise<void>
}

/** A PostgreSQL in this process, with the hosted project's schema. Without a directory it lives in memory. */
export async function openDatabase(directory?: string): Promise<Database> {
  if (directory && !existsSync(directory)) await createIn(directory)
  const postgres = await PGlite.create(directory ? { dataDir: directory } : {})
  await migrate(postgres)
  return {
    transaction: (work) => postgres.transaction((transaction) => work(runner(transaction))),
    close: () => postgres.close(),
  }
}

/** The directory gets its name once everything is in it, so an interrupted first start leaves nothing half made. */
async function createIn(directory: string) {
  const unfinished = `${directory}.unfinished`
  await rm(unfinished, { recursive: true, force: true })
  await mkdir(dirname(directory), { recursive: true, mode: 0o700 })
  const postgres = await PGlite.create({ dataDir: unfinished })
  await migrate(postgres)
  await postgres.close()
  await rename(unfinished, directory)
}

/** Applies each file once, in the order of their names: a released file never changes, a new one follows it. */
async function migrate(postgres: PGlite) {
  const root = repositoryRoot()
  const migrations = join(root, 'backend/migrations')
  const files = [
    join(root, 'dev/backend/platform.sql'),
    ...readdirSync(migrations)
      .filter((name) => name.endsWith('.sql'))
      .sort()
      .map((name) => join(migrations, name)),
  ]
  await postgres.exec(
    'create schema if not exists migrations; create table if not exists migrations.applied (name text primary key)',
  )
  const { rows } = await postgres.query<{ name: string }>('select name from migrations.applied')
  const applied = new Set(rows.map((row) => row.name))
  for (const file of files) {
    const name = file.slice(root.length + 1).replaceAll('\\', '/')
    if (applied.has(name)) continue
    await postgres.transaction(async (transaction) => {
      await transaction.exec(readFileSync(file, 'utf8'))
      await transaction.query('insert into migrations.applied values ($1)', [name])
    })
  }
}

/** The SQL files are read where they lie, also when this code runs bundled in `dist`. */
function repositoryRoot(): string {
  let folder = import.meta.dirname
  while (!existsSync(join(folder, 'backend/migrations'))) {
    const parent = dirname(folder)
    if (parent === folder) throw new Error('The backend needs the repository: no folder backend/migrations found.')
    folder = parent
  }
  return folder
}

type Statements = Pick<PGlite, 'query'>

function runner(statements: Statements): Run {
  return async <Row>(sql: string, values: unknown[] = []) =>
    (await statements.query<Row>(sql, values, { serializers: asText })).rows
}

/** PostgreSQL reads each value's text itself, so a wrong one gets PostgreSQL's own error and code. */
const toText = (value: unknown) => {
  if (value instanceof Date) return value.toISOString()
  return typeof value === 'string' ? value : JSON.stringify(value)
}
const asText = new Proxy<Record<number, typeof toText>>({}, { get: () => toText, has: () => true })
