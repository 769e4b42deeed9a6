import { existsSync, fsyncSync, readdirSync, readFileSync } from 'node:fs'
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import { NodeFS } from '@electric-sql/pglite/nodefs'
import { takeLock } from '#shell/instance.ts'

/** Runs one SQL statement and returns its rows. `values` are inserted for the placeholders `$1`, `$2` and so on. */
export type RunSql = <Row = Record<string, unknown>>(sql: string, values?: unknown[]) => Promise<Row[]>

/** Returns the first row. Use this for statements that always return one. */
export function requireRow<Row>(rows: Row[]): Row {
  const [row] = rows
  if (row === undefined) throw new Error('A statement answered no row where there is always one.')
  return row
}

export interface Database {
  transaction<Result>(work: (runSql: RunSql) => Promise<Result>): Promise<Result>
  close(): Promise<void>
}

/**
 * Opens a PostgreSQL database that runs inside this process and has the same tables as the hosted backend. Without a
 * directory, the data is only kept in memory.
 */
export async function openDatabase(directory?: string): Promise<Database> {
  if (directory && !existsSync(directory)) await createDatabaseFolder(directory)
  const postgres = await (directory ? openDatabaseFolder(directory) : PGlite.create())
  await migrate(postgres)
  return {
    transaction: (work) => postgres.transaction((transaction) => work(createRunSql(transaction))),
    close: () => postgres.close(),
  }
}

/**
 * Creates the database in a temporary directory, which gets its final name when it is complete. So an interrupted first
 * start never leaves a half-finished database.
 */
async function createDatabaseFolder(directory: string) {
  const temporaryDirectory = `${directory}.unfinished`
  await rm(temporaryDirectory, { recursive: true, force: true })
  await mkdir(dirname(directory), { recursive: true, mode: 0o700 })
  const postgres = await PGlite.create({ dataDir: temporaryDirectory })
  await migrate(postgres)
  await postgres.close()
  // Write all files to the disk only now. Waiting for the disk after each step would take more than twice as long.
  for (const file of await readdir(temporaryDirectory, { recursive: true, withFileTypes: true })) {
    if (file.isFile()) await flushToDisk(join(file.parentPath, file.name))
  }
  await rename(temporaryDirectory, directory)
  // The new name is stored in the parent directory. So write that directory to the disk, too.
  if (process.platform !== 'win32') await flushToDisk(dirname(directory), 'r')
}

async function flushToDisk(path: string, flags = 'r+') {
  const file = await open(path, flags)
  await file.sync().finally(() => file.close())
}

/**
 * Thrown if another computer that shares this home folder has the database open. If both wrote to it, they would damage
 * it.
 */
export class OpenOnOtherComputerError extends Error {
  constructor() {
    super('Orvale is open on another computer that shares this home folder. Quit it there first, then run this again.')
    this.name = 'OpenOnOtherComputerError'
  }
}

async function openDatabaseFolder(directory: string): Promise<PGlite> {
  // Wait up to 2 seconds for the lock, because another process that uses the database may be about to exit.
  if (!takeLock(`${directory}.lock`, 2000)) throw new OpenOnOtherComputerError()
  // Delete PostgreSQL's own lock file. After a power cut it may be empty, and PostgreSQL would refuse to start. The
  // lock above protects the database instead.
  await rm(join(directory, 'postmaster.pid'), { force: true })
  for (const name of REQUIRED_FOLDERS) await mkdir(join(directory, name), { recursive: true })
  return PGlite.create({ fs: new DurableFileSystem(directory) })
}

/** PostgreSQL doesn't start without these folders. Some backup programs leave them out, because they are empty. */
const REQUIRED_FOLDERS = [
  'pg_commit_ts',
  'pg_notify',
  'pg_replslot',
  'pg_twophase',
  'pg_logical/mappings',
  'pg_logical/snapshots',
]

/**
 * PGlite's file system, with working `fsync` and `fdatasync`. The original doesn't wait until the data is on the disk,
 * so a power cut could damage the database.
 */
class DurableFileSystem extends NodeFS {
  override async init(postgres: PGlite, wasmOptions: Parameters<NodeFS['init']>[1]) {
    const { emscriptenOpts: options } = await super.init(postgres, wasmOptions)
    const { instantiateWasm } = options
    options.instantiateWasm = (imports: { env: Record<string, unknown> }, onInstantiated: unknown) => {
      imports.env.__syscall_fdatasync = imports.env.fd_sync // PGlite's own function does nothing
      return instantiateWasm(imports, onInstantiated)
    }
    options.preRun?.push(({ FS }) => {
      const { NODEFS } = (FS as unknown as { filesystems: { NODEFS: { stream_ops: object } } }).filesystems
      Object.assign(NODEFS.stream_ops, { fsync: flushStreamToDisk })
    })
    return { emscriptenOpts: options }
  }
}

function flushStreamToDisk({ nfd, flags }: { nfd?: number; flags: number }) {
  const isDirectory = !nfd // PGlite has no file descriptors for directories
  const isWritable = (flags & 3) !== 0
  const canBeFlushed = isWritable || process.platform !== 'win32' // Windows can't flush files that are only read
  if (!isDirectory && canBeFlushed) fsyncSync(nfd)
  return 0
}

/**
 * Runs the SQL files that this database hasn't run yet, in the order of their names. A released file must never change,
 * so changes of the schema need a new file.
 */
async function migrate(postgres: PGlite) {
  const root = findProjectRoot()
  const migrationNames = readdirSync(join(root, 'backend/migrations')).filter((name) => name.endsWith('.sql'))
  const files = ['dev/backend/platform.sql', ...migrationNames.sort().map((name) => `backend/migrations/${name}`)]
  await postgres.exec(
    'create schema if not exists migrations; create table if not exists migrations.applied (name text primary key)',
  )
  const { rows } = await postgres.query<{ name: string }>('select name from migrations.applied')
  const appliedFiles = new Set(rows.map((row) => row.name))
  for (const file of files) {
    if (appliedFiles.has(file)) continue
    await postgres.transaction(async (transaction) => {
      await transaction.exec(readFileSync(join(root, file), 'utf8'))
      await transaction.query('insert into migrations.applied values ($1)', [file])
    })
  }
}

/**
 * Returns the project's root folder, which contains the SQL files. Searches upwards, because the bundled code is in
 * another folder than this file.
 */
function findProjectRoot(): string {
  let folder = import.meta.dirname
  while (!existsSync(join(folder, 'backend/migrations'))) {
    const parent = dirname(folder)
    if (parent === folder) throw new Error('The backend needs the repository: no folder backend/migrations found.')
    folder = parent
  }
  return folder
}

function createRunSql(transaction: Pick<PGlite, 'query'>): RunSql {
  return async <Row>(sql: string, values: unknown[] = []) => {
    const { rows } = await transaction.query<Row>(sql, values, { serializers: textSerializers })
    return rows
  }
}

/**
 * Converts a value to text, which PostgreSQL parses itself. So an invalid value causes the same error as on the hosted
 * backend.
 */
function toParameterText(value: unknown): string {
  if (typeof value === 'string') return value
  return value instanceof Date ? value.toISOString() : JSON.stringify(value)
}

/** Makes PGlite use `toParameterText` for all types of columns. */
const textSerializers = new Proxy<Record<number, typeof toParameterText>>(
  {},
  { get: () => toParameterText, has: () => true },
)
