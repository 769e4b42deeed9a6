/** What a run of the tests leaves in the temporary folder goes with it. */

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

let folder: string

export function setup() {
  folder = mkdtempSync(join(tmpdir(), 'orvale-'))
  process.env.TMPDIR = folder
}

export function teardown() {
  rmSync(folder, { recursive: true, force: true })
}
