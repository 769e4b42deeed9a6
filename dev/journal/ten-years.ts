import { createHash, randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { SPEED_INDEXES } from '#db/migrations/speed-indexes.ts'
import { SYNTHESIS_PROMPT_VERSION } from '#main/synthesis/chapter-prompt.ts'
import { openCopy } from '../made-up-journal.ts'
import { testDatabaseKeyHex } from '../test-user.ts'
import { writeJournal } from './write.ts'

const CACHED = 'orvale-ten-years-'

/** Opens a copy of the ten-year journal as this process's own. Answers how to close it. */
export const openTenYearJournal = () => openCopy(tenYearJournal())

/** The file, for the test user's key. It is built once for each schema and story, and kept in the temporary folder. */
export function tenYearJournal(): string {
  const path = join(tmpdir(), `${CACHED}${fingerprint()}`)
  if (existsSync(path)) return path
  removeOutdated()
  const unfinished = `${path}.${randomUUID()}`
  writeJournal(unfinished, testDatabaseKeyHex())
  renameSync(unfinished, path)
  return path
}

/** Each is over a hundred megabytes. One that is being written has a dot in its name. */
function removeOutdated() {
  const outdated = readdirSync(tmpdir()).filter((name) => name.startsWith(CACHED) && !name.includes('.'))
  for (const name of outdated) rmSync(join(tmpdir(), name), { force: true })
}

function fingerprint(): string {
  const hash = createHash('sha256').update(JSON.stringify([MIGRATIONS, SPEED_INDEXES, SYNTHESIS_PROMPT_VERSION]))
  const sources = readdirSync(import.meta.dirname)
    .filter((name) => !name.endsWith('.test.ts'))
    .sort()
  for (const source of sources) hash.update(readFileSync(join(import.meta.dirname, source)))
  return hash.digest('hex').slice(0, 16)
}
