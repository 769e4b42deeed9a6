/** Gives each test run a temporary folder of its own, and deletes it after the tests. */

import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

let folder: string

export function setup() {
  folder = mkdtempSync(join(tmpdir(), 'orvale-'))
  process.env.TMPDIR = folder
  // On Windows, this variable sets the home folder. Without it, a test that changes only HOME would delete the
  // developer's own journal.
  process.env.USERPROFILE = folder
}

export async function teardown() {
  await rm(folder, { recursive: true, force: true, maxRetries: 10 })
}
