import { existsSync, fsyncSync, readdirSync, readFileSync } from 'node:fs'
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import { NodeFS } from '@electric-sql/pglite/nodefs'
import { takeLock } from '#shell/instance.ts'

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
  const postgres = await (directory ? openIn(directory) : PGlite.create())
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
  // Only now does it wait for the disk: with every step on the way, that would take more than twice as long.
  for (const file of await readdir(unfinished, { recursive: true, withFileTypes: true })) {
    if (file.isFile()) await waitForFile(join(file.parentPath, file.name))
  }
  await rename(unfinished, directory)
  if (process.platform !== 'win32') await waitForFile(dirname(directory), 'r') // where its name stands
}

async function waitForFile(path: string, flags = 'r+') {
  const file = await open(path, flags)
  await file.sync().finally(() => file.close())
}

/** Two computers may share a home folder, and both writing would destroy these files. */
export class OpenElsewhereError extends Error {
  constructor() {
    super('Orvale is open on another computer that shares this home folder. Quit it there first, then run this again.')
    this.name = 'OpenElsewhereError'
  }
}

async function openIn(directory: string): Promise<PGlite> {
  if (!takeLock(`${directory}.lock`, 2000)) throw new OpenElsewhereError() // whoever held it may be just ending
  // Only whoever holds the port comes here. After a power cut this lock can be empty, and would let nobody in.
  await rm(join(directory, 'postmaster.pid'), { force: true })
  for (const name of EMPTY_FOLDERS) await mkdir(join(directory, name), { recursive: true })
  return PGlite.create({ fs: new DurableFiles(directory) })
}

/** PostgreSQL doesn't start without them, and some programs leave empty folders out of a backup. */
const EMPTY_FOLDERS = [
  'pg_commit_ts',
  'pg_notify',
  'pg_replslot',
  'pg_twophase',
  'pg_logical/mappings',
  'pg_logical/snapshots',
]

/** As they come, these files never wait for the disk, and after a power cut PostgreSQL can't open them any more. */
class DurableFiles extends NodeFS {
  override async init(postgres: PGlite, given: Parameters<NodeFS['init']>[1]) {
    const { emscriptenOpts: options } = await super.init(postgres, given)
    const { instantiateWasm } = options
    options.instantiateWasm = (imports: { env: Record<string, unknown> }, done: unknown) => {
      imports.env.__syscall_fdatasync = imports.env.fd_sync // its own does nothing
      return instantiateWasm(imports, done)
    }
    options.preRun?.push(({ FS }) => {
      const { NODEFS } = (FS as unknown as { filesystems: { NODEFS: { stream_ops: object } } }).filesystems
      Object.assign(NODEFS.stream_ops, { fsync: waitForDisk })
    })
    return { emscriptenOpts: options }
  }
}

/** A folder has no number here, and Windows refuses to wait for what is open for reading alone. */
function waitForDisk({ nfd, flags }: { nfd?: number; flags: number }) {
  const isWritable = (flags & 3) !== 0
  if (nfd && (isWritable || process.platform !== 'win32')) fsyncSync(nfd)
  return 0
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
