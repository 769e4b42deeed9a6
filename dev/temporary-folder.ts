/** What a run of the tests leaves in the temporary folder goes with it. */

import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

let folder: string

export function setup() {
  folder = mkdtempSync(join(tmpdir(), 'orvale-'))
  process.env.TMPDIR = folder
  // Windows takes the home folder from here, and a test that changes only HOME would empty the developer's own journal.
  process.env.USERPROFILE = folder
}

export async function teardown() {
  await rm(folder, { recursive: true, force: true, maxRetries: 10 })
}
