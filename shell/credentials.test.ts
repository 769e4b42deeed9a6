import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { decryptText, isEncryptionAvailable } from './credentials.ts'

// A session of its own for each run, so that nobody's real credential store is touched.
const hasStore =
  process.platform === 'linux' && spawnSync('which', ['dbus-run-session', 'gnome-keyring-daemon']).status === 0

function inSession(home: string, prepare: string, script: string): unknown {
  const program = `import * as credentials from './shell/credentials.ts'; ${script}`
  const output = execFileSync(
    'dbus-run-session',
    ['--', 'sh', '-c', `${prepare} exec "$0" --import tsx --input-type=module -e "$1"`, process.execPath, program],
    { env: { PATH: process.env.PATH, HOME: home }, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] },
  )
  return JSON.parse(output)
}
const UNLOCK = 'printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null;'

test.runIf(hasStore)('a text can be read again after a restart, but nowhere else and not once it was changed', () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const encrypted = inSession(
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
  expect(inSession(home, UNLOCK, decrypt)).toEqual(['pässword 🔑', 'refused', 'refused'])
  expect(inSession(mkdtempSync(join(tmpdir(), 'home-')), UNLOCK, decrypt)).toEqual(['refused', 'refused', 'refused'])
})

test.runIf(hasStore)('without a credential store there is no encryption', () => {
  const attempt = `
    const encrypted = await credentials.encryptText('password').catch(() => 'refused')
    console.log(JSON.stringify([await credentials.isEncryptionAvailable(), encrypted]))`
  const noStore = 'DBUS_SESSION_BUS_ADDRESS=unix:path=/nowhere; export DBUS_SESSION_BUS_ADDRESS;'
  expect(inSession(mkdtempSync(join(tmpdir(), 'home-')), noStore, attempt)).toEqual([false, 'refused'])
})

// The tests above ask a real one, in a process of their own.
const reads = vi.hoisted(() => ({ count: 0 }))
vi.mock('@napi-rs/keyring', () => ({
  AsyncEntry: class {
    getSecret() {
      reads.count++
      return new Promise(() => {})
    }
  },
}))

test('a credential store that never answers counts as missing, and is asked once', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const asked = Promise.allSettled([isEncryptionAvailable(), decryptText(new Uint8Array(40))])
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await asked).toMatchObject([{ value: false }, { status: 'rejected' }])
  expect(reads.count).toBe(1)
})
