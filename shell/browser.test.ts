import { lstatSync, mkdtempSync, symlinkSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { prepareProfile } from './browser.ts'

test.each([
  ['left behind under an older name of this machine is removed', 'old-name-4321', false],
  ['of a browser on this machine is left to the browser', `${hostname()}-4321`, true],
])('a profile lock %s', (_case, owner, stays) => {
  const dir = mkdtempSync(join(tmpdir(), 'profile-'))
  const lock = join(dir, 'SingletonLock')
  symlinkSync(owner, lock)
  prepareProfile(dir)
  expect(lstatSync(lock, { throwIfNoEntry: false }) !== undefined).toBe(stays)
})
