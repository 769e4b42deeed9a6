import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { saveUserCache } from '#main/caches/user-cache.ts'
import { clearDEK, setDEK } from '#main/crypto/unlocked-key.ts'
import { deriveDatabaseKeyHex } from '#services/crypto/keys.ts'
import { configureLogger } from '#services/logging/logger.ts'

export const TEST_USER_ID = '7d9b3c52-0f4e-4a61-9d5b-6a3f0c8e2b17'

export const testDek = () => Buffer.alloc(32, 'a key for made-up journals only')

export const testDatabaseKeyHex = () => deriveDatabaseKeyHex(testDek())

/**
 * Gives this process a temporary home folder. The test user is signed in and their key is unlocked, but there is no
 * journal yet. Returns a function that deletes the folder and restores the old home folder.
 */
export function moveIntoTestHome(): () => void {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  const { HOME, USERPROFILE } = process.env
  const home = mkdtempSync(join(tmpdir(), 'orvale-test-home-'))
  process.env.HOME = process.env.USERPROFILE = home
  saveUserCache({ user_id: TEST_USER_ID, email: 'test@orvale.invalid', wrapped_dek: 'unused', salt: 'unused' })
  setDEK(testDek())
  return () => {
    clearDEK()
    rmSync(home, { recursive: true, force: true })
    restoreVariable('HOME', HOME)
    restoreVariable('USERPROFILE', USERPROFILE)
  }
}

function restoreVariable(name: string, value: string | undefined) {
  if (value === undefined) delete process.env[name]
  else process.env[name] = value
}
