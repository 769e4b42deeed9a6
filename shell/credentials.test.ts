import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { decryptText, isEncryptionAvailable } from './credentials.ts'

// Each test script runs in a D-Bus session of its own, so that it can't touch the developer's real credential store.
const hasStore =
  process.platform === 'linux' && spawnSync('which', ['dbus-run-session', 'gnome-keyring-daemon']).status === 0

function runInSession(home: string, prepare: string, script: string): unknown {
  const program = `import * as credentials from './shell/credentials.ts'; ${script}`
  const output = execFileSync(
    'dbus-run-session',
    ['--', 'sh', '-c', `${prepare} exec "$0" --import tsx --input-type=module -e "$1"`, process.execPath, program],
    { env: { PATH: process.env.PATH, HOME: home }, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] },
  )
  return JSON.parse(output)
}
const UNLOCK = 'printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null;'

test.runIf(hasStore)('decrypts a text after a restart, but not with another credential store or after a change', () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const encrypted = runInSession(
    home,
    UNLOCK,
    `const text = await credentials.encryptText('pässword 🔑')
    console.log(JSON.stringify(text.toString('base64')))`,
  )
  const decrypt = `
    const read = (bytes) => credentials.decryptText(bytes).catch(() => 'refused')
    const bytes = Buffer.from('${encrypted}', 'base64')
    const changed = Uint8Array.from(bytes, (byte, index) => index === bytes.length - 1 ? byte ^ 1 : byte)
    console.log(JSON.stringify([await read(bytes), await read(changed), await read(bytes.subarray(0, 5))]))`
  expect(runInSession(home, UNLOCK, decrypt)).toEqual(['pässword 🔑', 'refused', 'refused'])
  expect(runInSession(mkdtempSync(join(tmpdir(), 'home-')), UNLOCK, decrypt)).toEqual(['refused', 'refused', 'refused'])
})

test.runIf(hasStore)('uses the same key for texts that are encrypted simultaneously at the first use', () => {
  const script = `
    const encrypted = await Promise.all(['a', 'b', 'c'].map(credentials.encryptText))
    const decrypted = await Promise.all(encrypted.map((bytes) => credentials.decryptText(bytes).catch(() => 'refused')))
    console.log(JSON.stringify(decrypted))`
  expect(runInSession(mkdtempSync(join(tmpdir(), 'home-')), UNLOCK, script)).toEqual(['a', 'b', 'c'])
})

test.runIf(hasStore)('offers no encryption without a credential store', () => {
  const attempt = `
    const encrypted = await credentials.encryptText('password').catch(() => 'refused')
    console.log(JSON.stringify([await credentials.isEncryptionAvailable(), encrypted]))`
  const noStore = 'DBUS_SESSION_BUS_ADDRESS=unix:path=/nowhere; export DBUS_SESSION_BUS_ADDRESS;'
  expect(runInSession(mkdtempSync(join(tmpdir(), 'home-')), noStore, attempt)).toEqual([false, 'refused'])
})

// Mocks the credential store for the test below. The tests above use a real store, in a separate process.
const reads = vi.hoisted(() => ({ count: 0 }))
vi.mock('@napi-rs/keyring', () => ({
  AsyncEntry: class {
    getSecret() {
      reads.count++
      return new Promise(() => {})
    }
  },
}))

test('treats a credential store that never responds as missing, and reads it only once', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const asked = Promise.allSettled([isEncryptionAvailable(), decryptText(new Uint8Array(40))])
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await asked).toMatchObject([{ value: false }, { status: 'rejected' }])
  expect(reads.count).toBe(1)
})
