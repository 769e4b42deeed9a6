import { randomBytes, randomUUID } from 'node:crypto'
import sodium from 'sodium-native'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { type Backend, startBackend } from '#dev/backend/server.ts'
import { SWITCHES_OFF } from '#dev/backend/switches.ts'
import { type Device, startDevice } from '#dev/devices/device.ts'
import { signUp } from '#dev/test-account.ts'
import { testDek } from '#dev/test-user.ts'
import { UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'

// What random lives hardly meet. `dev/devices/life.ts` has all the rest.

let backend: Backend
let laptop: Device
let other: Device
let userId: string

beforeAll(async () => {
  backend = await startBackend({ port: 0, print: () => {} })
  ;[laptop, other] = await Promise.all([startDevice(), startDevice()])
})
afterAll(async () => {
  for (const device of [laptop, other]) device.close()
  await backend.close()
})

beforeEach(async () => {
  const account = await signUp(backend)
  userId = account.userId
  const { url, publishableKey } = backend
  for (const device of [laptop, other]) {
    await device.begin({
      userId,
      accessToken: await account.signIn(),
      backend: { url, publishableKey },
      clockOffsetMs: 0,
    })
  }
})
afterEach(async () => {
  Object.assign(backend.switches, SWITCHES_OFF)
  await backend.sql('delete from gc_metadata')
})

const DAY = '2026-05-01'
const NEXT_DAY = '2026-05-02'

async function addPhoto(device: Device) {
  await device.open(DAY)
  await device.add('s1', 0, true)
  await device.addPhoto('lake')
  await device.save()
}

test('no written word and no photo leaves a device readable, and the other one has them all', async () => {
  await addPhoto(laptop)
  await laptop.finish()
  await laptop.analyse(DAY, 'Gardening', 0.5)
  await laptop.chat(0, 'Why was I sad?')
  expect(await laptop.sync()).toMatchObject({ outcome: 'success' })
  expect(await laptop.hasSent('OVAT')).toBe(true)
  for (const words of ['photo lake', 'originalName', 'paragraph', 'Gardening', 'Why was I sad?']) {
    expect(await laptop.hasSent(words)).toBe(false)
  }

  expect(await other.syncInWorker()).toMatchObject({ code: 0, result: { outcome: 'success' } })
  expect(await other.missingPhotos()).toEqual([])
  for (const table of ['entries', 'entry_attachments', 'moments', 'moment_embeddings', 'chat_messages'] as const) {
    expect(await other.dump(table)).toEqual(await laptop.dump(table))
    expect(await other.dump(table)).toHaveLength(1)
  }
})

test('a backend that makes up columns reads no word by them', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.setName('Ada')
  await laptop.sync()
  await backend.sql(`update settings set display_name = 'Ana' where user_id = $1`, [userId])
  await laptop.makeUpColumn(`display_name = (select group_concat(content) from entries), sync_status = 'dirty' --`)
  expect(await laptop.sync()).toMatchObject({ outcome: 'success' })
  await laptop.makeUpColumn()
  expect(await laptop.dump('settings')).toEqual([expect.stringContaining('"display_name":"Ana"')])
  expect(await laptop.hasSent('First day')).toBe(false)
})

test('a cycle says when all words have arrived, before the first photo travels', async () => {
  await addPhoto(laptop)
  await laptop.chat(0, 'Why was I sad?')
  await laptop.sync()
  for (const [sent, isWord] of [
    ['"entry_date"', true],
    ['"role"', true],
    ['"storage_key"', false],
    ['OVAT', false],
  ] as const) {
    expect([sent, await laptop.hasSentWithWords(sent), await laptop.hasSent(sent)]).toEqual([sent, isWord, true])
  }
})

test('a photo that could not be sent arrives a cycle later, and its words at once', async () => {
  await addPhoto(laptop)
  Object.assign(backend.switches, { path: '/storage', failWith: 503 })
  expect(await laptop.sync()).toMatchObject({ outcome: 'partial' })
  await other.sync()
  expect(await other.readDay(DAY)).toContain('s1')
  expect(await other.dump('entry_attachments')).toEqual([])

  Object.assign(backend.switches, SWITCHES_OFF)
  expect(await laptop.sync()).toMatchObject({ outcome: 'success' })
  await other.sync()
  expect(await other.dump('entry_attachments')).toHaveLength(1)
  expect(await other.missingPhotos()).toEqual([])
})

test('the file of a deleted photo goes a cycle later when it could not go at once', async () => {
  await addPhoto(laptop)
  await laptop.sync()
  await laptop.leave()
  await laptop.deleteDay(DAY)
  Object.assign(backend.switches, { path: '/storage', failWith: 503 })
  const result = await laptop.sync()
  expect(result?.pushResults?.[1], 'no progress, for which another cycle would follow at once').toMatchObject({
    pushed: 0,
  })
  Object.assign(backend.switches, SWITCHES_OFF)
  for (const device of [laptop, other, laptop]) await device.sync()
  expect(await backend.sql('select 1 from storage.objects where owner_id = $1', [userId])).toEqual([])
  expect(await laptop.countUnsynced()).toEqual({})
})

test('a photo that was deleted between the sending of its file and its row leaves no file behind', async () => {
  await addPhoto(laptop)
  await laptop.sync()
  await backend.sql('delete from entry_attachments where user_id = $1', [userId])
  await laptop.leave()
  await laptop.deleteDay(DAY)
  await laptop.sync()
  expect(await backend.sql('select 1 from storage.objects where owner_id = $1', [userId])).toEqual([])
})

test('a photo that was deleted, synced and brought back shows on both', async () => {
  await addPhoto(laptop)
  const text = await laptop.readDay(DAY)
  for (const device of [laptop, other]) await device.sync()
  await laptop.open(DAY)
  await laptop.cut(0.99, true)
  await laptop.save()
  expect(await laptop.readDay(DAY)).not.toContain('lake')
  for (const device of [laptop, other]) await device.sync()
  expect(await other.dump('entry_attachments')).toEqual([])

  await laptop.leave()
  await laptop.saveDay(DAY, String(text))
  for (const device of [laptop, other]) await device.sync()
  for (const device of [laptop, other]) {
    expect(await device.dump('entry_attachments')).toHaveLength(1)
    expect(await device.missingPhotos()).toEqual([])
  }
  expect(await backend.sql('select 1 from storage.objects where owner_id = $1', [userId])).toHaveLength(1)
})

test('a damaged text stops nothing, is not written over, and comes back from a device that has it', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.writeDay(NEXT_DAY, 'Second day')
  await laptop.sync()
  await damage(DAY)
  expect(await other.sync()).toMatchObject({ outcome: 'success' })
  expect(await other.readDay(DAY)).toBe(UNREADABLE_TEXT)
  expect(await other.readDay(NEXT_DAY)).toContain('Second day')

  const [before] = await readContent(DAY)
  await other.sql(`update entries set is_finished = 1, sync_status = 'dirty' where entry_date = '${DAY}'`)
  await other.sync()
  expect(await readContent(DAY)).toEqual([before])

  await laptop.sync()
  await laptop.sync()
  await other.sync()
  expect(await other.readDay(DAY)).toContain('First day')
})

test('with a key that opens nothing, a device takes nothing and sends nothing', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.sync()
  await damage(DAY)
  await other.writeDay(NEXT_DAY, 'Under another key')
  const result = await other.sync()
  expect(result).toMatchObject({ outcome: 'failed', error: expect.stringContaining('opens with its key') })
  expect(await readContent(NEXT_DAY)).toEqual([])
})

const readContent = (day: string) =>
  backend.sql('select content from entries where user_id = $1 and entry_date = $2', [userId, day])

async function damage(day: string) {
  const content = `OV2:${randomBytes(80).toString('base64')}`
  await backend.sql('update entries set content = $3 where user_id = $1 and entry_date = $2', [userId, day, content])
}

test('an update renews old ciphertext, also after it was interrupted, and gives no row another time', async () => {
  const days = Array.from({ length: 5 }, (_, index) => `2026-06-0${index + 1}`)
  for (const day of days) await laptop.writeDay(day, `Written on ${day}`)
  await laptop.sync()
  for (const day of days) await writeAsItWas(day, String(await laptop.readDay(day)))
  const times = await readTimes()
  expect(await laptop.sync('upgrade', 75)).toBeNull()
  const renewed = async () =>
    (await backend.sql(`select 1 from entries where user_id = $1 and content like 'OV2:%'`, [userId])).length
  expect(await renewed()).toBeLessThan(5)
  expect(await laptop.sync('upgrade')).toMatchObject({ outcome: 'success', upgradeVerified: true })
  expect(await renewed()).toBe(5)
  expect(await readTimes()).toEqual(times)
  await other.sync('upgrade')
  expect(await other.dump('entries')).toEqual(await laptop.dump('entries'))
  expect(await other.countUpdated(), 'nothing of it is read twice').toBe(0)

  await writeAsItWas('2026-06-02', 'As it was')
  await laptop.setLongestPage(0, STATEMENT_TIMEOUT, 'not.like')
  expect(await laptop.sync('upgrade'), 'a table too long to look through comes whole').toMatchObject({
    upgradeVerified: true,
  })
  await laptop.setLongestPage()
  expect(await renewed()).toBe(5)
})

const STATEMENT_TIMEOUT = { code: '57014', message: 'canceling statement due to statement timeout' }

const readTimes = () => backend.sql('select id, updated_at from entries where user_id = $1 order by id', [userId])

/** In the form of earlier versions. */
async function writeAsItWas(day: string, words: string) {
  const text = Buffer.from(words)
  const nonce = randomBytes(24)
  const box = Buffer.alloc(text.length + 16)
  sodium.crypto_secretbox_easy(box, text, nonce, testDek())
  await backend.sql(
    `update entries set content = $3 where user_id = $1 and entry_date = $2
       and set_config('orvale.keep_updated_at', 'on', true) = 'on'`,
    [userId, day, Buffer.concat([nonce, box]).toString('base64')],
  )
}

test('after a hundred days away nothing unsynced is lost, wherever the connection ends', async () => {
  await laptop.writeDay(DAY, 'Deleted meanwhile')
  await laptop.writeDay(NEXT_DAY, 'Known to both')
  for (const device of [laptop, other]) await device.sync()
  await laptop.deleteDay(DAY)
  await laptop.sync()
  await other.writeDay('2026-05-03', 'Written far away')

  await backend.sql(
    `update entries set deleted_at = deleted_at - interval '100 days', updated_at = updated_at - interval '100 days'
    where user_id = $1 and deleted_at is not null and set_config('orvale.keep_updated_at', 'on', true) = 'on'`,
    [userId],
  )
  await backend.sql(`select orvale_collect_garbage(interval '-1 second')`)
  for (const steps of [20, 60, 100]) {
    await other.sync('normal', steps)
    expect(await other.readDay(NEXT_DAY)).toContain('Known to both')
    expect(await other.readDay('2026-05-03')).toContain('Written far away')
  }
  expect(await other.sync()).toMatchObject({ outcome: 'success' })
  expect(await other.readDay(DAY)).toBeNull()
  await laptop.sync()
  expect(await laptop.readDay('2026-05-03')).toContain('Written far away')
})

test('what was said in a reflection that was deleted elsewhere and forgotten there keeps no journal unsynced', async () => {
  await laptop.chat(0, 'Why was I sad?')
  for (const device of [laptop, other]) await device.sync()
  await laptop.deleteFrom('chats', 0)
  for (const device of [laptop, other]) await device.sync()
  // As it is after a cycle that broke off between the deletion's arrival and the sending of what had been said here.
  await other.sql(`update chat_messages set deleted_at = null, sync_status = 'dirty'`)

  await backend.sql('delete from chat_messages where user_id = $1', [userId])
  await backend.sql('delete from chats where user_id = $1', [userId])
  for (let cycle = 0; cycle < 3; cycle++) await other.sync()
  expect(await other.countUnsynced()).toEqual({})
  expect(await other.dump('chat_messages')).toEqual([])
})

test('once the account was deleted on another device, no cycle counts as a success', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.sync()
  await backend.sql('delete from auth.users where id = $1', [userId])
  await laptop.writeDay(NEXT_DAY, 'Second day')
  for (let cycle = 0; cycle < 2; cycle++) expect(await laptop.sync()).toMatchObject({ outcome: 'partial' })
  expect(await laptop.countUnsynced()).toEqual({ entries: 1 })
})

test('a reflection that the backend has lost comes back with what is said in it next', async () => {
  await laptop.chat(0, 'Why was I sad?')
  await laptop.sync()
  await laptop.sync()
  await backend.sql('delete from chat_messages where user_id = $1', [userId])
  await backend.sql('delete from chats where user_id = $1', [userId])
  await laptop.chat(0.5, 'And happy?')
  for (let cycle = 0; cycle < 2; cycle++) await laptop.sync()
  expect(await laptop.countUnsynced()).toEqual({})
  expect(await backend.sql('select id from chats where user_id = $1', [userId])).toHaveLength(1)
})

test.each([
  [3, 'gets them again', 'success', 3],
  [12, 'is the wrong one', 'failed', 0],
])('a backend that knows none of %i days takes none from a journal, and %s', async (count, _what, outcome, there) => {
  for (let day = 10; day < 10 + count; day++) await laptop.writeDay(`2026-07-${day}`, `Day ${day}`)
  await laptop.sync()
  await laptop.sync()
  await backend.sql('delete from entries where user_id = $1', [userId])
  await backend.sql(`select orvale_collect_garbage(interval '-1 second')`)
  expect(await laptop.sync()).toMatchObject({ outcome })
  expect(await laptop.dump('entries')).toHaveLength(count)
  expect(await readTimes()).toHaveLength(there)
})

test('a photo that came back after its file was removed is sent again by whoever has it', async () => {
  await addPhoto(laptop)
  for (const device of [laptop, other]) await device.sync()
  await backend.sql('delete from storage.objects where owner_id = $1', [userId])
  await other.sql(`update entry_attachments set analysis_revision = 7, sync_status = 'dirty'`)
  await other.removePhotoFiles()
  await other.sync()
  Object.assign(backend.switches, { path: '/storage', failWith: 503 })
  await laptop.sync()
  Object.assign(backend.switches, SWITCHES_OFF)
  for (const device of [laptop, other]) await device.sync()
  expect(await other.missingPhotos()).toEqual([])
})

test('a photo whose file is damaged on one device comes back from the backend once somebody looks at it', async () => {
  await addPhoto(laptop)
  for (const device of [laptop, other]) await device.sync()
  await other.damagePhotoFiles()
  expect(await other.lookAtPhotos()).toEqual(['Encrypted attachment failed authentication'])

  Object.assign(backend.switches, { path: '/storage', failWith: 503 })
  await other.sync()
  expect(await other.missingPhotos(), 'nothing is thrown away before there is another').toEqual([])
  Object.assign(backend.switches, SWITCHES_OFF)
  await other.lookAtPhotos()
  await other.sync()
  expect(await other.lookAtPhotos()).toEqual(['available'])
})

test('a photo that its day still shows is not cleared away, whatever became of its row', async () => {
  await addPhoto(laptop)
  for (const device of [laptop, other]) await device.sync()
  // As a page there does it that has the photo's row, and not yet the text with the photo.
  await other.sql(`update entry_attachments set deleted_at = updated_at, sync_status = 'dirty'`)
  for (const device of [other, laptop]) await device.sync()
  await laptop.setClock(3 * 24 * 3600_000)
  await laptop.sync()
  await other.removePhotoFiles()
  await other.sql(`update entry_attachments set deleted_at = null, sync_status = 'dirty'`)
  for (const device of [other, laptop, other]) await device.sync()
  expect(await other.missingPhotos()).toEqual([])
})

test('photos that can not be sent keep no others back', async () => {
  await addPhoto(laptop)
  const newer = await laptop.writeDay(NEXT_DAY, 'Second day')
  await laptop.sql(
    `insert into entry_attachments (id, entry_id, attachment_type, storage_key, metadata, updated_at)
    select value, ?, 'image', 'elsewhere/' || value, '', '2026-05-02' from json_each(?)`,
    newer,
    JSON.stringify(Array.from({ length: 101 }, () => randomUUID())),
  )
  expect(await laptop.sync()).toMatchObject({ outcome: 'partial' })
  expect(await backend.sql('select 1 from storage.objects where owner_id = $1', [userId])).toHaveLength(1)
})

test('a restored journal is not read a second time, however long some of it has been quiet', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.sync()
  await backend.sql(
    `update entries set updated_at = now() - interval '200 days'
    where user_id = $1 and set_config('orvale.keep_updated_at', 'on', true) = 'on'`,
    [userId],
  )
  await backend.sql('select orvale_collect_garbage()')
  await other.sync('restore')
  expect(await other.readDay(DAY)).toContain('First day')
  const again = await other.sync()
  expect(again?.pullResults?.[0]).toMatchObject({ status: 'success', pulled: 0, conflicts: 0 })
})

test.each([
  ['over a slow line', new Error('Supabase request timed out after 60000ms')],
  ['with very long texts', new Error('The answer of the backend is too large')],
  ['where the backend gives up', STATEMENT_TIMEOUT],
])('%s, rows come in smaller portions', async (_case, failure) => {
  for (let day = 10; day < 30; day++) await laptop.writeDay(`2026-07-${day}`, `Day ${day}`)
  await laptop.sync()
  await other.setLongestPage(13, failure)
  expect(await other.sync('upgrade'), 'the first cycle of a device').toMatchObject({ outcome: 'success' })
  await other.setLongestPage()
  expect(await other.dump('entries')).toHaveLength(20)
})
