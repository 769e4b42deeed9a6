import { readdirSync, readFileSync } from 'node:fs'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { createAttachmentUrl } from '#shared/attachments.ts'
import { getDatabase } from '../db/connection.ts'
import { onDatabaseChanged } from '../db-ops/change-notices.ts'
import { getEntryById, upsertEntry } from '../db-ops/entries.ts'
import { getActiveImageAttachmentsForMoment, getActiveImageAttachmentsForThread } from '../db-ops/galleries.ts'
import { answerRequest } from '../ipc/requests.ts'
import { registerAttachmentHandlers } from '../ipc-handlers/attachments.ts'
import { getAttachmentPath, getAttachmentsDir } from '../paths.ts'
import { importImageAttachment } from './import.ts'
import { readImageAttachment } from './reader.ts'

useTestJournal()
registerAttachmentHandlers()

const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] })
const image = (id: string, url = '') => ({ id, type: 'image', props: { url, caption: 'kept' } })
const documentOf = (...blocks: object[]) => JSON.stringify(blocks)
const picture = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: 'teal' } })
const jpeg = await picture(40, 30).jpeg().toBuffer()

function addDay(entry_date = '2026-03-01') {
  return addRow('entries', { entry_date, content: documentOf(paragraph('Before'), image('place')) })
}

function addImage(entryId: string, change: { bytes?: Uint8Array; declaredMimeType?: string } = {}) {
  const file = { blockId: 'place', originalName: 'albums/cat.jpg', declaredMimeType: 'image/jpeg', bytes: jpeg }
  return importImageAttachment({ entryId, ...file, ...change })
}

const files = () => readdirSync(getAttachmentsDir())
const rows = () => getDatabase().prepare('select count(*) from entry_attachments').pluck().get()

test('a large photo is bounded, turned upright, stripped of what it tells, encrypted, and shown by its block', async () => {
  const entryId = addDay()
  const photo = picture(4000, 3000).withExif({ IFD0: { Artist: 'Alma' } })
  const bytes = Uint8Array.from(await photo.withMetadata({ orientation: 6 }).jpeg().toBuffer())
  const input = { entryId, blockId: 'place', originalName: 'albums/cat.jpg', declaredMimeType: 'image/jpeg', bytes }
  const heard = vi.fn()
  onTestFinished(onDatabaseChanged(heard))
  const imported = await answerRequest('attachments:importImage', [input], null as never)
  expect(imported).toMatchObject({ entryId, name: 'cat.jpg', mimeType: 'image/jpeg', width: 1920, height: 2560 })
  expect(bytes.every((byte) => byte === 0)).toBe(true)
  expect(heard).toHaveBeenCalledOnce()

  const { id, url, bytes: length } = imported as Awaited<ReturnType<typeof addImage>>
  const file = readFileSync(getAttachmentPath(id))
  expect(file.subarray(0, 5)).toEqual(Buffer.from('OVAT\x01'))
  expect(file).toHaveLength(length + 45)

  const read = await readImageAttachment(id)
  if (read.status === 'missing') throw new Error('The image is missing')
  const { width, orientation, exif } = await sharp(read.bytes).metadata()
  expect({ width, orientation, exif }).toEqual({ width: 1920, orientation: undefined, exif: undefined })

  const shown = { url, name: 'cat.jpg', showPreview: true, caption: 'kept' }
  expect(JSON.parse(getEntryById(entryId)?.content ?? '')[1].props).toEqual(shown)
})

const refusals: [string, () => Promise<Buffer>, string][] = [
  ['a PNG that calls itself a JPEG', () => picture(9, 9).png().toBuffer(), 'The selected file type does not match its'],
  ['a GIF', () => picture(9, 9).gif().toBuffer(), 'Only JPEG, PNG, and WebP images are supported'],
  ['a text', async () => Buffer.from('A text'), 'Only JPEG, PNG, and WebP images are supported'],
  ['a photo of 48 megapixels', () => picture(8000, 6000).jpeg().toBuffer(), 'exceeds pixel limit'],
  ['half a photo', async () => (await picture(900, 900).jpeg().toBuffer()).subarray(0, 3000), 'premature end'],
  ['an animation', animation, 'Animated or multi-page images are not supported'],
  ['an empty file', async () => Buffer.alloc(0), 'The selected image is empty'],
]

function animation() {
  const frames = { create: { width: 9, height: 18, pageHeight: 9, channels: 3 as const, background: 'teal' } }
  return sharp(frames)
    .composite([{ input: { create: { width: 9, height: 9, channels: 3, background: 'red' } }, left: 0, top: 0 }])
    .webp({ delay: [100, 100] })
    .toBuffer()
}

test.each(refusals)('%s is refused and leaves nothing', async (_case, make, refusal) => {
  const entryId = addDay()
  const before = getEntryById(entryId)
  await expect(addImage(entryId, { bytes: await make() })).rejects.toThrow(refusal)
  expect(getEntryById(entryId)).toEqual(before)
  expect(rows()).toBe(0)
  expect(files).toThrow('ENOENT')
})

test.each([
  ['finished', 'update entries set is_finished = 1', 'This journal entry cannot accept images'],
  [
    'without its placeholder',
    "update entries set content = '[]'",
    'The image placeholder no longer exists in this entry',
  ],
])('an entry that is %s by the time the image is ready leaves no file behind', async (_case, change, refusal) => {
  const importing = addImage(addDay())
  getDatabase().exec(change)
  await expect(importing).rejects.toThrow(refusal)
  expect([files(), rows()]).toEqual([[], 0])
})

test('what is written while the image is on its way stays', async () => {
  const entryId = addDay()
  const importing = addImage(entryId)
  upsertEntry({ entry_date: '2026-03-01', content: documentOf(paragraph('After'), image('place')) })
  const { url } = await importing
  const [text, shown] = JSON.parse(getEntryById(entryId)?.content ?? '')
  expect([text, shown.props.url]).toEqual([paragraph('After'), url])
})

test('an image goes and comes back with its block, but what the analysis tied to it does not', async () => {
  const entryId = addDay()
  const { id: attachment_id, url } = await addImage(entryId)
  const moment_id = addRow('moments', { entry_id: entryId })
  addRow('moment_attachments', { moment_id, attachment_id })
  const save = (...blocks: object[]) => upsertEntry({ entry_date: '2026-03-01', content: documentOf(...blocks) })
  const live = (table: string) =>
    getDatabase().prepare(`select count(*) from ${table} where deleted_at is null`).pluck().get()

  save(paragraph('No picture'))
  expect([live('entry_attachments'), live('moment_attachments')]).toEqual([0, 0])
  expect(await readImageAttachment(attachment_id)).toEqual({ status: 'missing' })
  save(image('a', url), image('b', url))
  expect([live('entry_attachments'), live('moment_attachments')]).toEqual([1, 0])
  expect(await readImageAttachment(attachment_id)).toMatchObject({ status: 'available' })
})

test('a day takes only images that were added to it', async () => {
  const { url } = await addImage(addDay())
  const save = (address: string) => () =>
    upsertEntry({ entry_date: '2026-03-02', content: documentOf({ type: 'quote', children: [image('a', address)] }) })
  expect(save(url)).toThrow('Images cannot be copied between journal entries')
  expect(save('https://example.org/cat.jpg')).toThrow('Images must be added through the encrypted upload flow')
  expect(save(createAttachmentUrl('00000000-0000-4000-8000-000000000000'))).toThrow('unavailable image attachment')
})

test('a moment shows its images in the order of the page, a thread the latest day first', () => {
  const id = (digit: number) => `${digit}0000000-0000-4000-8000-000000000000`
  const metadata = JSON.stringify({ originalName: 'cat', mimeType: 'image/png', width: 1, height: 1, bytes: 1 })
  const entries = ['2026-03-01', '2026-03-02'].map((entry_date) => {
    const shown = [3, 1].map((digit) => image('', createAttachmentUrl(id(digit))))
    return addRow('entries', { entry_date, content: documentOf(...shown) })
  })
  const moment_id = addRow('moments', { entry_id: entries[0] })
  const thread_id = addRow('threads', { type: 'WORK' })
  for (const digit of [1, 2, 3, 4, 5]) {
    const attachment_id = id(digit)
    const entry_id = entries[digit < 4 ? 0 : 1]
    addRow('entry_attachments', { id: attachment_id, entry_id, storage_key: attachment_id, metadata })
    if (digit < 4) addRow('moment_attachments', { moment_id, attachment_id })
    addRow('thread_attachments', { thread_id, attachment_id })
  }
  expect(getActiveImageAttachmentsForMoment(moment_id).map((item) => item.id)).toEqual([3, 1, 2].map(id))
  expect(getActiveImageAttachmentsForThread(thread_id).map((item) => item.id)).toEqual([4, 5, 1, 2, 3].map(id))
  getDatabase().exec(`update entries set content = '${UNREADABLE_TEXT}'`)
  expect(getActiveImageAttachmentsForMoment(moment_id).map((item) => item.id)).toEqual([1, 2, 3].map(id))
})
