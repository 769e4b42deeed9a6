import { randomBytes, randomUUID } from 'node:crypto'
import sodium from 'sodium-native'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { type Backend, startBackend } from '#dev/backend/server.ts'
import { DEFAULT_SWITCHES } from '#dev/backend/switches.ts'
import { type Device, startDevice } from '#dev/devices/device.ts'
import { signUp } from '#dev/test-account.ts'
import { testDek } from '#dev/test-user.ts'
import { UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'

// These cases rarely occur in the random simulation in `dev/devices/simulation.ts`. It covers all other cases of sync.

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
  Object.assign(backend.switches, DEFAULT_SWITCHES)
  await backend.sql('delete from gc_metadata')
})

const DAY = '2026-05-01'
const NEXT_DAY = '2026-05-02'

async function addImage(device: Device) {
  await device.open(DAY)
  await device.addSentence('s1', 0, true)
  await device.addImage('lake')
  await device.save()
}

test('encrypts all texts and images, and syncs them to the other device', async () => {
  await addImage(laptop)
  await laptop.finish()
  await laptop.analyse(DAY, 'Gardening', 0.5)
  await laptop.writeChatMessage(0, 'Why was I sad?')
  expect(await laptop.sync()).toMatchObject({ outcome: 'success' })
  expect(await laptop.hasSent('OVAT')).toBe(true)
  for (const words of ['photo lake', 'originalName', 'paragraph', 'Gardening', 'Why was I sad?']) {
    expect(await laptop.hasSent(words)).toBe(false)
  }

  expect(await other.syncInWorker()).toMatchObject({ code: 0, result: { outcome: 'success' } })
  expect(await other.listMissingImages()).toEqual([])
  for (const table of ['entries', 'entry_attachments', 'moments', 'moment_embeddings', 'chat_messages'] as const) {
    expect(await other.dump(table)).toEqual(await laptop.dump(table))
    expect(await other.dump(table)).toHaveLength(1)
  }
})

test('reveals no text to a backend that adds columns to its responses', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.setName('Ada')
  await laptop.sync()
  await backend.sql(`update settings set display_name = 'Ana' where user_id = $1`, [userId])
  await laptop.setUnknownColumn(`display_name = (select group_concat(content) from entries), sync_status = 'dirty' --`)
  expect(await laptop.sync()).toMatchObject({ outcome: 'success' })
  await laptop.setUnknownColumn()
  expect(await laptop.dump('settings')).toEqual([expect.stringContaining('"display_name":"Ana"')])
  expect(await laptop.hasSent('First day')).toBe(false)
})

test('reports that all rows have been exchanged before it uploads the first image', async () => {
  await addImage(laptop)
  await laptop.writeChatMessage(0, 'Why was I sad?')
  await laptop.sync()
  for (const [sent, isSentBefore] of [
    ['"entry_date"', true],
    ['"role"', true],
    ['"storage_key"', false],
    ['OVAT', false],
  ] as const) {
    expect([sent, await laptop.hadSentBeforeImages(sent), await laptop.hasSent(sent)]).toEqual([
      sent,
      isSentBefore,
      true,
    ])
  }
})

test('syncs the text of a day at once, and an image whose upload has failed in the next cycle', async () => {
  await addImage(laptop)
  Object.assign(backend.switches, { path: '/storage', failWith: 503 })
  expect(await laptop.sync()).toMatchObject({ outcome: 'partial' })
  await other.sync()
  expect(await other.readDay(DAY)).toContain('s1')
  expect(await other.dump('entry_attachments')).toEqual([])

  Object.assign(backend.switches, DEFAULT_SWITCHES)
  expect(await laptop.sync()).toMatchObject({ outcome: 'success' })
  await other.sync()
  expect(await other.dump('entry_attachments')).toHaveLength(1)
  expect(await other.listMissingImages()).toEqual([])
})

test('deletes the file of a deleted image in the next cycle if the backend refused it at first', async () => {
  await addImage(laptop)
  await laptop.sync()
  await laptop.leave()
  await laptop.deleteDay(DAY)
  Object.assign(backend.switches, { path: '/storage', failWith: 503 })
  const result = await laptop.sync()
  expect(result?.pushResults?.[1], 'otherwise another cycle would follow at once, again and again').toMatchObject({
    pushed: 0,
  })
  Object.assign(backend.switches, DEFAULT_SWITCHES)
  for (const device of [laptop, other, laptop]) await device.sync()
  expect(await backend.sql('select 1 from storage.objects where owner_id = $1', [userId])).toEqual([])
  expect(await laptop.countUnsynced()).toEqual({})
})

test('deletes the uploaded file of an image that was deleted before its row was pushed', async () => {
  await addImage(laptop)
  await laptop.sync()
  await backend.sql('delete from entry_attachments where user_id = $1', [userId])
  await laptop.leave()
  await laptop.deleteDay(DAY)
  await laptop.sync()
  expect(await backend.sql('select 1 from storage.objects where owner_id = $1', [userId])).toEqual([])
})

test('shows an image on both devices that was restored after its deletion had been synced', async () => {
  await addImage(laptop)
  const text = await laptop.readDay(DAY)
  for (const device of [laptop, other]) await device.sync()
  await laptop.open(DAY)
  await laptop.removeText(0.99, true)
  await laptop.save()
  expect(await laptop.readDay(DAY)).not.toContain('lake')
  for (const device of [laptop, other]) await device.sync()
  expect(await other.dump('entry_attachments')).toEqual([])

  await laptop.leave()
  await laptop.saveDay(DAY, String(text))
  for (const device of [laptop, other]) await device.sync()
  for (const device of [laptop, other]) {
    expect(await device.dump('entry_attachments')).toHaveLength(1)
    expect(await device.listMissingImages()).toEqual([])
  }
  expect(await backend.sql('select 1 from storage.objects where owner_id = $1', [userId])).toHaveLength(1)
})

test('never overwrites a damaged text on the backend, until a device that has the text restores it', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.writeDay(NEXT_DAY, 'Second day')
  await laptop.sync()
  await damageText(DAY)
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

test('fails with a wrong key, and pushes nothing', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.sync()
  await damageText(DAY)
  await other.writeDay(NEXT_DAY, 'Encrypted with another key')
  const result = await other.sync()
  expect(result).toMatchObject({ outcome: 'failed', error: expect.stringContaining('opens with its key') })
  expect(await readContent(NEXT_DAY)).toEqual([])
})

const readContent = (day: string) =>
  backend.sql('select content from entries where user_id = $1 and entry_date = $2', [userId, day])

async function damageText(day: string) {
  const content = `OV2:${randomBytes(80).toString('base64')}`
  await backend.sql('update entries set content = $3 where user_id = $1 and entry_date = $2', [userId, day, content])
}

test('upgrades old ciphertext even after an interruption, without changing the times of the rows', async () => {
  const days = Array.from({ length: 5 }, (_, index) => `2026-06-0${index + 1}`)
  for (const day of days) await laptop.writeDay(day, `Written on ${day}`)
  await laptop.sync()
  for (const day of days) await writeInOldFormat(day, String(await laptop.readDay(day)))
  const times = await readTimes()
  expect(await laptop.sync('upgrade', 75)).toBeNull()
  const countCurrentFormat = async () =>
    (await backend.sql(`select 1 from entries where user_id = $1 and content like 'OV2:%'`, [userId])).length
  expect(await countCurrentFormat()).toBeLessThan(5)
  expect(await laptop.sync('upgrade')).toMatchObject({ outcome: 'success', upgradeVerified: true })
  expect(await countCurrentFormat()).toBe(5)
  expect(await readTimes()).toEqual(times)
  await other.sync('upgrade')
  expect(await other.dump('entries')).toEqual(await laptop.dump('entries'))
  expect(await other.countRowsReadByUpgrade(), 'no row is read twice').toBe(0)

  await writeInOldFormat('2026-06-02', 'As it was')
  await laptop.failLongPages(0, STATEMENT_TIMEOUT, 'not.like')
  expect(await laptop.sync('upgrade'), 'reads a whole table that is too long to be filtered').toMatchObject({
    upgradeVerified: true,
  })
  await laptop.failLongPages()
  expect(await countCurrentFormat()).toBe(5)
})

const STATEMENT_TIMEOUT = { code: '57014', message: 'canceling statement due to statement timeout' }

const readTimes = () => backend.sql('select id, updated_at from entries where user_id = $1 order by id', [userId])

/** Gives a day on the backend a text in the encryption format of earlier versions. */
async function writeInOldFormat(day: string, content: string) {
  const text = Buffer.from(content)
  const nonce = randomBytes(24)
  const ciphertext = Buffer.alloc(text.length + 16)
  sodium.crypto_secretbox_easy(ciphertext, text, nonce, testDek())
  await backend.sql(
    `update entries set content = $3 where user_id = $1 and entry_date = $2
       and set_config('orvale.keep_updated_at', 'on', true) = 'on'`,
    [userId, day, Buffer.concat([nonce, ciphertext]).toString('base64')],
  )
}

test('loses no unsynced text after a hundred days offline, even if the next cycles are interrupted', async () => {
  await laptop.writeDay(DAY, 'Deleted during the hundred days')
  await laptop.writeDay(NEXT_DAY, 'Known to both')
  for (const device of [laptop, other]) await device.sync()
  await laptop.deleteDay(DAY)
  await laptop.sync()
  await other.writeDay('2026-05-03', 'Written offline')

  await backend.sql(
    `update entries set deleted_at = deleted_at - interval '100 days', updated_at = updated_at - interval '100 days'
    where user_id = $1 and deleted_at is not null and set_config('orvale.keep_updated_at', 'on', true) = 'on'`,
    [userId],
  )
  await backend.sql(`select orvale_collect_garbage(interval '-1 second')`)
  for (const steps of [20, 60, 100]) {
    await other.sync('normal', steps)
    expect(await other.readDay(NEXT_DAY)).toContain('Known to both')
    expect(await other.readDay('2026-05-03')).toContain('Written offline')
  }
  expect(await other.sync()).toMatchObject({ outcome: 'success' })
  expect(await other.readDay(DAY)).toBeNull()
  await laptop.sync()
  expect(await laptop.readDay('2026-05-03')).toContain('Written offline')
})

test('deletes unsynced messages of a reflection that another device has deleted, even if the backend has removed it', async () => {
  await laptop.writeChatMessage(0, 'Why was I sad?')
  for (const device of [laptop, other]) await device.sync()
  await laptop.deleteFrom('chats', 0)
  for (const device of [laptop, other]) await device.sync()
  // The state after a cycle that was interrupted after pulling the deletion and before pushing this device's messages.
  await other.sql(`update chat_messages set deleted_at = null, sync_status = 'dirty'`)

  await backend.sql('delete from chat_messages where user_id = $1', [userId])
  await backend.sql('delete from chats where user_id = $1', [userId])
  for (let cycle = 0; cycle < 3; cycle++) await other.sync()
  expect(await other.countUnsynced()).toEqual({})
  expect(await other.dump('chat_messages')).toEqual([])
})

test('reports no cycle as successful after the account was deleted on another device', async () => {
  await laptop.writeDay(DAY, 'First day')
  await laptop.sync()
  await backend.sql('delete from auth.users where id = $1', [userId])
  await laptop.writeDay(NEXT_DAY, 'Second day')
  for (let cycle = 0; cycle < 2; cycle++) expect(await laptop.sync()).toMatchObject({ outcome: 'partial' })
  expect(await laptop.countUnsynced()).toEqual({ entries: 1 })
})

test('pushes a reflection again that the backend has lost, together with its next message', async () => {
  await laptop.writeChatMessage(0, 'Why was I sad?')
  await laptop.sync()
  await laptop.sync()
  await backend.sql('delete from chat_messages where user_id = $1', [userId])
  await backend.sql('delete from chats where user_id = $1', [userId])
  await laptop.writeChatMessage(0.5, 'And happy?')
  for (let cycle = 0; cycle < 2; cycle++) await laptop.sync()
  expect(await laptop.countUnsynced()).toEqual({})
  expect(await backend.sql('select id from chats where user_id = $1', [userId])).toHaveLength(1)
})

test.each([
  [3, 'pushes them again', 'success', 3],
  [12, 'fails', 'failed', 0],
])('keeps all %i days if the backend has none of them, and %s', async (count, _what, outcome, countOnBackend) => {
  for (let day = 10; day < 10 + count; day++) await laptop.writeDay(`2026-07-${day}`, `Day ${day}`)
  await laptop.sync()
  await laptop.sync()
  await backend.sql('delete from entries where user_id = $1', [userId])
  await backend.sql(`select orvale_collect_garbage(interval '-1 second')`)
  expect(await laptop.sync()).toMatchObject({ outcome })
  expect(await laptop.dump('entries')).toHaveLength(count)
  expect(await readTimes()).toHaveLength(countOnBackend)
})

test('uploads a restored image again from a device that still has its file', async () => {
  await addImage(laptop)
  for (const device of [laptop, other]) await device.sync()
  await backend.sql('delete from storage.objects where owner_id = $1', [userId])
  await other.sql(`update entry_attachments set analysis_revision = 7, sync_status = 'dirty'`)
  await other.removeImageFiles()
  await other.sync()
  Object.assign(backend.switches, { path: '/storage', failWith: 503 })
  await laptop.sync()
  Object.assign(backend.switches, DEFAULT_SWITCHES)
  for (const device of [laptop, other]) await device.sync()
  expect(await other.listMissingImages()).toEqual([])
})

test('downloads an image again after opening its damaged file has failed', async () => {
  await addImage(laptop)
  for (const device of [laptop, other]) await device.sync()
  await other.damageImageFiles()
  expect(await other.readAllImages()).toEqual(['Encrypted attachment failed authentication'])

  Object.assign(backend.switches, { path: '/storage', failWith: 503 })
  await other.sync()
  expect(await other.listMissingImages(), 'the damaged file stays until it can be replaced').toEqual([])
  Object.assign(backend.switches, DEFAULT_SWITCHES)
  await other.readAllImages()
  await other.sync()
  expect(await other.readAllImages()).toEqual(['available'])
})

test('keeps the file of an image that its day still shows, even if its row was deleted', async () => {
  await addImage(laptop)
  for (const device of [laptop, other]) await device.sync()
  // A page does this if its device has pulled the row of the image, but not yet the text that shows the image.
  await other.sql(`update entry_attachments set deleted_at = updated_at, sync_status = 'dirty'`)
  for (const device of [other, laptop]) await device.sync()
  await laptop.setClock(3 * 24 * 3600_000)
  await laptop.sync()
  await other.removeImageFiles()
  await other.sql(`update entry_attachments set deleted_at = null, sync_status = 'dirty'`)
  for (const device of [other, laptop, other]) await device.sync()
  expect(await other.listMissingImages()).toEqual([])
})

test('uploads an image even if a hundred others before it fail', async () => {
  await addImage(laptop)
  const newer = await laptop.writeDay(NEXT_DAY, 'Second day')
  await laptop.sql(
    `insert into entry_attachments (id, entry_id, attachment_type, storage_key, metadata, updated_at)
    select value, ?, 'image', 'another-folder/' || value, '', '2026-05-02' from json_each(?)`,
    newer,
    JSON.stringify(Array.from({ length: 101 }, () => randomUUID())),
  )
  expect(await laptop.sync()).toMatchObject({ outcome: 'partial' })
  expect(await backend.sql('select 1 from storage.objects where owner_id = $1', [userId])).toHaveLength(1)
})

test('does not pull a restored journal again, even if it has not changed for months', async () => {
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
  const secondResult = await other.sync()
  expect(secondResult?.pullResults?.[0]).toMatchObject({ status: 'success', pulled: 0, conflicts: 0 })
})

test.each([
  ['over a slow connection', new Error('Supabase request timed out after 60000ms')],
  ['with very long texts', new Error('The answer of the backend is too large')],
  ['after a timeout of the backend', STATEMENT_TIMEOUT],
])('pulls rows in smaller portions %s', async (_case, failure) => {
  for (let day = 10; day < 30; day++) await laptop.writeDay(`2026-07-${day}`, `Day ${day}`)
  await laptop.sync()
  await other.failLongPages(13, failure)
  expect(await other.sync('upgrade'), 'the first cycle of a device').toMatchObject({ outcome: 'success' })
  await other.failLongPages()
  expect(await other.dump('entries')).toHaveLength(20)
})
