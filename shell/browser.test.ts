import { lstatSync, mkdtempSync, symlinkSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { prepareProfile } from './browser.ts'

test.each([
  ['that names this machine by an older name is removed', 'old-name-4321', false],
  ['of a browser on this machine is kept', `${hostname()}-4321`, true],
])('a profile lock %s', (_case, owner, isKept) => {
  const dir = mkdtempSync(join(tmpdir(), 'profile-'))
  const lock = join(dir, 'SingletonLock')
  symlinkSync(owner, lock)
  prepareProfile(dir)
  expect(lstatSync(lock, { throwIfNoEntry: false }) !== undefined).toBe(isKept)
})
