import { createHash, randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { SPEED_INDEXES } from '#db/migrations/speed-indexes.ts'
import { SYNTHESIS_PROMPT_VERSION } from '#main/synthesis/chapter-prompt.ts'
import { openJournalCopy } from '../test-journal-file.ts'
import { testDatabaseKeyHex } from '../test-user.ts'
import { createSampleJournalFile } from './journal-file.ts'

const FILE_PREFIX = 'orvale-ten-years-'

/** Opens a copy of the ten-year journal in this process. Returns a function that closes and deletes the copy. */
export const openTenYearJournal = () => openJournalCopy(ensureTenYearJournalFile())

/**
 * Returns the path of the ten-year journal, which is encrypted with the test user's key. The file is kept in the
 * system's temporary folder. It is created again when the tables or the source files in this folder have changed.
 */
export function ensureTenYearJournalFile(): string {
  const path = join(tmpdir(), `${FILE_PREFIX}${hashSources()}`)
  if (existsSync(path)) return path
  deleteFinishedJournals() // they are all outdated, because the current one doesn't exist yet
  const temporaryPath = `${path}.${randomUUID()}`
  createSampleJournalFile(temporaryPath, testDatabaseKeyHex())
  renameSync(temporaryPath, path)
  return path
}

/**
 * Deletes all complete ten-year journals, which take more than 100 MB each. Incomplete ones are kept, because other
 * processes may still be writing them.
 */
function deleteFinishedJournals() {
  const finishedJournals = readdirSync(tmpdir()).filter(isFinishedJournal)
  for (const name of finishedJournals) rmSync(join(tmpdir(), name), { force: true })
}

/** The name of a journal contains a dot until the file is complete. */
const isFinishedJournal = (fileName: string) => fileName.startsWith(FILE_PREFIX) && !fileName.includes('.')

function hashSources(): string {
  const hash = createHash('sha256').update(JSON.stringify([MIGRATIONS, SPEED_INDEXES, SYNTHESIS_PROMPT_VERSION]))
  const sources = readdirSync(import.meta.dirname)
    .filter((name) => !name.endsWith('.test.ts'))
    .sort()
  for (const source of sources) hash.update(readFileSync(join(import.meta.dirname, source)))
  return hash.digest('hex').slice(0, 16)
}
