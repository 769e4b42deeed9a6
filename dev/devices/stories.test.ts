/** What a photo, an absence and an older journal go through, between two real devices and the real local backend. */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import sodium from 'sodium-native'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { randomBytes } from '#services/crypto/sodium.ts'
import { type Backend, startBackend } from '../backend/server.ts'
import { SWITCHES_OFF } from '../backend/switches.ts'
import { signUp, type TestAccount } from '../test-account.ts'
import { testDek } from '../test-user.ts'
import { type Device, startDevice } from './device.ts'

const DAY = '2020-01-06'
let backend: Backend
let account: TestAccount
/**
 * The cast gives both variables a type without `undefined`, although they stay undefined until
 * `beforeAll` has run. Use them only inside hooks and tests.
 */
let [here, there] = [] as unknown as [Device, Device]

beforeAll(async () => {
  backend = await startBackend({ port: 0, print: () => {} })
  ;[here, there] = await Promise.all([startDevice(), startDevice()])
})
afterAll(async () => {
  for (const device of [here, there]) device.close()
  await backend.close()
})
beforeEach(async () => {
  // Also clears a failure that an earlier test switched on and, by failing itself, never switched
  // off. `tokenSeconds` comes last so that it wins over the value in `SWITCHES_OFF`.
  Object.assign(backend.switches, SWITCHES_OFF, { tokenSeconds: 1e9 })
  account = await signUp(backend)
  for (const device of [here, there]) {
    const { url, publishableKey } = backend
    const accessToken = await account.signIn()
    await device.begin({ userId: account.userId, accessToken, backend: { url, publishableKey }, clockOffsetMs: 0 })
    await device.open(DAY)
  }
})

/**
 * One row with nothing missing means that the photo has fully arrived. No row and nothing missing
 * means that the device doesn't list the photo at all.
 */
const photosOn = async (device: Device) => {
  const rows = await device.sql('select id from entry_attachments where deleted_at is null')
  return { rows: rows.length, missing: (await device.missingPhotos()).length }
}

test('a photo whose upload fails arrives a cycle later, while the words do not wait', async () => {
  await here.add('s1', 0, true)
  await here.addPhoto('p1')
  await here.save()
  // Only storage requests fail, so the entry itself still gets through and the cycle ends as
  // "partial".
  Object.assign(backend.switches, { path: '/storage', failWith: 500 })
  expect(await here.sync()).toMatchObject({ outcome: 'partial' })
  await there.sync()
  expect(await there.sql('select word_count from entries')).toEqual([{ word_count: 1 }])
  // The photo's row is held back together with its file, so the other device never lists a photo
  // that it can't load.
  expect(await photosOn(there)).toEqual({ rows: 0, missing: 0 })

  Object.assign(backend.switches, SWITCHES_OFF)
  // Nothing was edited since the failed cycle, so this one has to retry the upload on its own.
  expect(await here.sync()).toMatchObject({ outcome: 'success' })
  await there.sync()
  expect(await photosOn(there)).toEqual({ rows: 1, missing: 0 })
})

test('a photo that was deleted, synced and brought back by an undo shows on both', async () => {
  await here.addPhoto('p1')
  await here.save()
  for (const device of [here, there]) await device.sync()
  await here.cut(0.99, true)
  await here.save()
  // The deletion must reach both devices before the undo. Otherwise the undo wouldn't have to
  // revive a row that is already deleted elsewhere.
  for (const device of [here, there]) await device.sync()
  expect(await photosOn(there)).toEqual({ rows: 0, missing: 0 })
  await here.undoCut()
  await here.save()
  for (const device of [here, there]) {
    await device.sync()
    expect(await photosOn(device)).toEqual({ rows: 1, missing: 0 })
  }
})

test('a device that was away for too long keeps what it wrote, though its line breaks half-way', async () => {
  await here.add('s1', 0.1, true)
  await here.add('s2', 0.2, true)
  await here.save()
  for (const device of [here, there]) await device.sync()
  await there.open(DAY)
  // This sentence is saved but not synced, so it exists only on this device when the epoch moves.
  await there.add('s3', 0.9, true)
  await there.save()
  await here.analyse(DAY, 's4', 0)
  await here.sync()
  await backend.sql(`update gc_metadata set gc_epoch = now() + interval '1 hour'`)
  // Covers an empty table, where the update above changes nothing. If the row exists, the conflict
  // clause leaves the updated one as it is.
  await backend.sql(`insert into gc_metadata values (1, now() + interval '1 hour') on conflict do nothing`)
  // Each number limits the requests of one cycle, so the cycles can break off at different points.
  // After each of them, the page must still hold all three sentences.
  for (const steps of [8, 20, 40, 60]) {
    await there.sync('normal', steps)
    expect(await there.save()).toEqual(expect.arrayContaining(['s1', 's2', 's3']))
  }
  // The first round brings "s3" to the other device, and the second carries back what changed
  // there. The exact lists below then also fail on a duplicated sentence, which `arrayContaining`
  // above would let pass.
  for (const device of [there, here, there, here]) await device.sync()
  for (const device of [here, there]) {
    await device.open(DAY)
    expect((await device.save()).toSorted()).toEqual(['s1', 's2', 's3'])
  }
  expect(await here.dump('entries')).toEqual(await there.dump('entries'))
})

/** As earlier versions sent a field: sealed, but not tied to its row. */
function sealAsBefore(text: string): string {
  // The result is the nonce followed by the box, which is longer than the message by the
  // authentication code. A message of 10 bytes gives a box of 26 and, with the nonce of 24, 50
  // bytes before the encoding.
  const [message, nonce] = [Buffer.from(text), randomBytes(sodium.crypto_secretbox_NONCEBYTES)]
  const box = Buffer.alloc(message.length + sodium.crypto_secretbox_MACBYTES)
  sodium.crypto_secretbox_easy(box, message, nonce, testDek())
  return Buffer.concat([nonce, box]).toString('base64')
}

test('an older journal is sealed anew, also after the line broke, and no row counts as changed', async () => {
  for (let count = 0; count < 12; count++) await here.rename('reflection_personas', 0.5, `p${count}`)
  await here.add('s1', 0.1, true)
  await here.save()
  await here.sync()
  // The direct update has to run without this trigger. It is enabled again before `old` is read,
  // so the upgrade runs under normal conditions.
  await backend.sql('alter table entries disable trigger stamp')
  const before = JSON.stringify([{ id: 'a', type: 'paragraph', content: [{ type: 'text', text: 's1. ' }] }])
  await backend.sql('update entries set content = $1 where user_id = $2', [sealAsBefore(before), account.userId])
  await backend.sql('alter table entries enable trigger stamp')
  const read = () => backend.sql('select content, updated_at from entries where user_id = $1', [account.userId])
  const [old] = await read()

  // The limit of 30 requests kills this cycle, hence null. The next one has no limit and must
  // complete the upgrade from the state left behind.
  expect(await there.sync('upgrade', 30)).toBeNull()
  expect(await there.sync('upgrade')).toMatchObject({ outcome: 'success', upgradeVerified: true })
  const [renewed] = await read()
  // Base64 contains no colon, so this prefix can't come from the value that `sealAsBefore` wrote.
  expect(String(renewed?.content)).toMatch(/^OV2:/)
  expect(renewed?.updated_at).toEqual(old?.updated_at)
  await there.open(DAY)
  // `there` hasn't synced before in this test, so it can know the sentence only from the content
  // that was sealed the old way.
  expect(await there.save()).toEqual(['s1'])
})

test('neither a word nor a photo goes over the line as it is', async () => {
  // Collects the bodies of requests and responses that pass through the proxy below. Paths and
  // headers are forwarded but not recorded.
  const heard: Buffer[] = []
  const line = createServer((asked, answer) => {
    const options = { method: asked.method, headers: asked.headers }
    const passedOn = request(new URL(asked.url ?? '', backend.url), options, (got) => {
      answer.writeHead(got.statusCode ?? 500, got.headers)
      got.on('data', (part) => heard.push(part)).pipe(answer)
    })
    // The listener and the pipe both receive each chunk, so recording doesn't take anything away
    // from the backend.
    asked.on('data', (part) => heard.push(part)).pipe(passedOn)
  })
  line.listen(0, '127.0.0.1')
  await once(line, 'listening')
  const url = `http://127.0.0.1:${(line.address() as AddressInfo).port}`
  const { userId } = account
  const { publishableKey } = backend
  const accessToken = await account.signIn()
  // Signs the device in again with the proxy's address in place of the backend's, so that its sync
  // runs through the recording.
  await here.begin({ userId, accessToken, backend: { url, publishableKey }, clockOffsetMs: 0 })
  await here.open(DAY)
  await here.add('Lighthouse', 0.1, true)
  await here.addPhoto('storm')
  await here.finish()
  await here.analyse(DAY, 'Keeper', 0)
  await here.chat(0, 'Whispered')
  await here.writeChapter(randomUUID(), 'Winter')
  expect(await here.sync()).toMatchObject({ outcome: 'success' })
  line.close()
  const all = Buffer.concat(heard)
  // Proves that sealed data was recorded. Without this, the checks below would also pass on an
  // empty recording.
  expect(all.includes('OV2:') && all.includes('OVAT')).toBe(true)
  for (const words of ['Lighthouse', 'photo storm', 'Keeper', 'Whispered', 'Winter']) {
    // The word is part of both sides so that a failure shows which one was found.
    expect([words, all.includes(words)]).toEqual([words, false])
  }
})
