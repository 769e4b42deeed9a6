/*
 * Tests the life of an image in a journal entry, with a real database, real files and real image
 * processing. Most tests add an entry with an empty image block, the placeholder, and then import
 * a file, which fills in the block's URL. Saving the entry later decides whether the image stays,
 * is deleted or comes back. The last test skips the import and writes rows directly, to check the
 * order of image lists.
 */
import { readdirSync, readFileSync } from 'node:fs'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { createAttachmentUrl } from '#shared/attachments.ts'
import { getDatabase } from '../db/connection.ts'
import { onDatabaseChanged } from '../db-ops/change-notices.ts'
import { getEntryById, upsertEntry } from '../db-ops/entries.ts'
import { getActiveImageAttachmentsForMoment, getActiveImageAttachmentsForThread } from '../db-ops/image-attachments.ts'
import { answerRequest } from '../ipc/requests.ts'
import { registerAttachmentHandlers } from '../ipc-handlers/attachments.ts'
import { getAttachmentPath, getAttachmentsDir } from '../paths.ts'
import { importImageAttachment } from './import.ts'
import { readImageAttachment } from './reader.ts'

// The tests rely on starting with an empty journal: they reuse the same entry date, and some
// expect no image rows or not even an image directory.
useTestJournal()
registerAttachmentHandlers()

const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] })
/**
 * A block with an empty URL is a placeholder. The caption is there to show that an import leaves
 * the block's other properties alone.
 */
const image = (id: string, url = '') => ({ id, type: 'image', props: { url, caption: 'kept' } })
const contentWith = (...blocks: object[]) => JSON.stringify(blocks)
const createImage = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'teal' } })
/**
 * Several tests import these same bytes, so they must stay unchanged. The first test, which
 * expects its input to be erased, creates its own image.
 */
const jpeg = await createImage(40, 30).jpeg().toBuffer()

function addEntryWithPlaceholder(entry_date = '2026-03-01') {
  // The placeholder is the second block, so tests find it at index 1 of the saved content.
  return addRow('entries', { entry_date, content: contentWith(paragraph('Before'), image('place')) })
}

function addImage(entryId: string, change: { bytes?: Uint8Array; declaredMimeType?: string } = {}) {
  // `blockId` must match the id of the placeholder. The name contains a folder, to check that only
  // "cat.jpg" is kept.
  const file = { blockId: 'place', originalName: 'albums/cat.jpg', declaredMimeType: 'image/jpeg', bytes: jpeg }
  return importImageAttachment({ entryId, ...file, ...change })
}

/**
 * Throws ENOENT as long as the directory doesn't exist. Tests use this to tell "nothing was ever
 * stored" from "nothing was left behind".
 */
const listImageFiles = () => readdirSync(getAttachmentsDir())
/**
 * Also counts rows that are marked as deleted, so 0 means that no row was ever kept.
 */
const countImageRows = () => getDatabase().prepare('select count(*) from entry_attachments').pluck().get()

test('shrinks and rotates a large image, removes its metadata, encrypts it, and adds it to the entry', async () => {
  const entryId = addEntryWithPlaceholder()
  // Orientation 6 means that the picture must be turned by 90 degrees to be upright: 4000 x 3000
  // becomes 3000 x 4000. Shrunk by the factor 0.64, that gives the expected 1920 x 2560.
  const photo = createImage(4000, 3000).withExif({ IFD0: { Artist: 'Alma' } })
  const bytes = Uint8Array.from(await photo.withMetadata({ orientation: 6 }).jpeg().toBuffer())
  const input = { entryId, blockId: 'place', originalName: 'albums/cat.jpg', declaredMimeType: 'image/jpeg', bytes }
  const onChange = vi.fn()
  onTestFinished(onDatabaseChanged(onChange))
  // This goes through the request handler, as a call from the window does, while the other tests
  // call the import directly.
  const imported = await answerRequest('attachments:importImage', [input], null as never)
  expect(imported).toMatchObject({ entryId, name: 'cat.jpg', mimeType: 'image/jpeg', width: 1920, height: 2560 })
  // The caller's array itself must be overwritten with zeros, so that the unencrypted image
  // doesn't stay in memory there.
  expect(bytes.every((byte) => byte === 0)).toBe(true)
  // The new image row and the changed entry must be announced together, not one by one.
  expect(onChange).toHaveBeenCalledOnce()

  // In the result, `bytes` is a number, the size of the image. It is renamed because `bytes`
  // already holds the input.
  const { id, url, bytes: length } = imported as Awaited<ReturnType<typeof addImage>>
  const file = readFileSync(getAttachmentPath(id))
  expect(file.subarray(0, 5)).toEqual(Buffer.from('OVAT\x01'))
  expect(file).toHaveLength(length + 45)

  const read = await readImageAttachment(id)
  if (read.status === 'missing') throw new Error('The image is missing')
  // A missing orientation tag isn't enough. The width of 1920 proves that the pixels themselves
  // were turned, since without that the longer side would be the width.
  const { width, orientation, exif } = await sharp(read.bytes).metadata()
  expect({ width, orientation, exif }).toEqual({ width: 1920, orientation: undefined, exif: undefined })

  const expectedProps = { url, name: 'cat.jpg', showPreview: true, caption: 'kept' }
  expect(JSON.parse(getEntryById(entryId)?.content ?? '')[1].props).toEqual(expectedProps)
})

/**
 * Each row holds a name, a function that creates the file, and a part of the expected message. The
 * functions delay the work until the test of that row runs. The cut JPEG still has its beginning,
 * so it looks like a JPEG and fails only when its pixels are decoded.
 */
const refusedFiles: [string, () => Promise<Buffer>, string][] = [
  [
    'a PNG that was declared as a JPEG',
    () => createImage(9, 9).png().toBuffer(),
    'The selected file type does not match its',
  ],
  ['a GIF', () => createImage(9, 9).gif().toBuffer(), 'Only JPEG, PNG, and WebP images are supported'],
  ['a text', async () => Buffer.from('A text'), 'Only JPEG, PNG, and WebP images are supported'],
  ['an image of 48 megapixels', () => createImage(8000, 6000).jpeg().toBuffer(), 'exceeds pixel limit'],
  ['half an image', async () => (await createImage(900, 900).jpeg().toBuffer()).subarray(0, 3000), 'premature end'],
  ['an animation', createAnimation, 'Animated or multi-page images are not supported'],
  ['an empty file', async () => Buffer.alloc(0), 'The selected image is empty'],
]

function createAnimation() {
  // A height of 18 with a page height of 9 gives two frames. The red square covers only the first
  // one, so the frames differ.
  const frames = { create: { width: 9, height: 18, pageHeight: 9, channels: 3 as const, background: 'teal' } }
  return sharp(frames)
    .composite([{ input: { create: { width: 9, height: 9, channels: 3, background: 'red' } }, left: 0, top: 0 }])
    .webp({ delay: [100, 100] })
    .toBuffer()
}

test.each(refusedFiles)('refuses %s and stores nothing', async (_case, createFile, message) => {
  const entryId = addEntryWithPlaceholder()
  const before = getEntryById(entryId)
  await expect(addImage(entryId, { bytes: await createFile() })).rejects.toThrow(message)
  expect(getEntryById(entryId)).toEqual(before)
  expect(countImageRows()).toBe(0)
  // The function is passed without calling it, because `toThrow` has to call it. The error shows
  // that the file was refused before the image directory was created.
  expect(listImageFiles).toThrow('ENOENT')
})

test.each([
  ['has been finished', 'update entries set is_finished = 1', 'This journal entry cannot accept images'],
  [
    'has lost its placeholder',
    "update entries set content = '[]'",
    'The image placeholder no longer exists in this entry',
  ],
])('stores no image if the entry %s in the meantime', async (_case, change, message) => {
  // The import isn't awaited yet, so the entry changes while the image is being prepared. The
  // import therefore has to look at the entry as it is when the image is added, not as it was at
  // the start.
  const importing = addImage(addEntryWithPlaceholder())
  getDatabase().exec(change)
  await expect(importing).rejects.toThrow(message)
  // Here the directory exists but must be empty, so neither the image nor a temporary file may
  // remain.
  expect([listImageFiles(), countImageRows()]).toEqual([[], 0])
})

test('keeps text that is written while the image is being prepared', async () => {
  const entryId = addEntryWithPlaceholder()
  const importing = addImage(entryId)
  // The same date means the same entry. If the import wrote back the content it had read at the
  // start, "Before" would return and the user's new text would be lost.
  upsertEntry({ entry_date: '2026-03-01', content: contentWith(paragraph('After'), image('place')) })
  const { url } = await importing
  const [text, imageBlock] = JSON.parse(getEntryById(entryId)?.content ?? '')
  expect([text, imageBlock.props.url]).toEqual([paragraph('After'), url])
})

test('deletes and restores an image with its block, but does not restore its links to moments', async () => {
  const entryId = addEntryWithPlaceholder()
  const { id: attachment_id, url } = await addImage(entryId)
  const moment_id = addRow('moments', { entry_id: entryId })
  addRow('moment_attachments', { moment_id, attachment_id })
  const save = (...blocks: object[]) => upsertEntry({ entry_date: '2026-03-01', content: contentWith(...blocks) })
  const countActiveRows = (table: string) =>
    getDatabase().prepare(`select count(*) from ${table} where deleted_at is null`).pluck().get()

  // Saving without the block marks both the image and its link to the moment as deleted. The rows
  // stay, which makes restoring possible.
  save(paragraph('No picture'))
  expect([countActiveRows('entry_attachments'), countActiveRows('moment_attachments')]).toEqual([0, 0])
  expect(await readImageAttachment(attachment_id)).toEqual({ status: 'missing' })
  // Two blocks may show the same image, and it still counts as one active row. The link to the
  // moment stays deleted.
  save(image('a', url), image('b', url))
  expect([countActiveRows('entry_attachments'), countActiveRows('moment_attachments')]).toEqual([1, 0])
  expect(await readImageAttachment(attachment_id)).toMatchObject({ status: 'available' })
})

test('refuses images that were not added to this entry', async () => {
  const { url } = await addImage(addEntryWithPlaceholder())
  // Returns a function, because `toThrow` has to make the call itself. The image sits inside a
  // quote, so the check must also search nested blocks.
  const saveWithImage = (imageUrl: string) => () =>
    upsertEntry({ entry_date: '2026-03-02', content: contentWith({ type: 'quote', children: [image('a', imageUrl)] }) })
  expect(saveWithImage(url)).toThrow('Images cannot be copied between journal entries')
  expect(saveWithImage('https://example.org/cat.jpg')).toThrow('Images must be added through the encrypted upload flow')
  // This URL has the right form, but no image has this id.
  expect(saveWithImage(createAttachmentUrl('00000000-0000-4000-8000-000000000000'))).toThrow(
    'unavailable image attachment',
  )
})

test('lists images in the order of the text: for a moment, and for a thread with the latest day first', () => {
  const id = (digit: number) => `${digit}0000000-0000-4000-8000-000000000000`
  const metadata = JSON.stringify({ originalName: 'cat', mimeType: 'image/png', width: 1, height: 1, bytes: 1 })
  const entries = ['2026-03-01', '2026-03-02'].map((entry_date) => {
    // Both entries show images 3 and 1, in this order. `addRow` is needed here, because
    // `upsertEntry` refuses an image that belongs to another entry.
    const imageBlocks = [3, 1].map((digit) => image('', createAttachmentUrl(id(digit))))
    return addRow('entries', { entry_date, content: contentWith(...imageBlocks) })
  })
  const moment_id = addRow('moments', { entry_id: entries[0] })
  const thread_id = addRow('threads', { type: 'WORK' })
  for (const digit of [1, 2, 3, 4, 5]) {
    const attachment_id = id(digit)
    // Images 1 to 3 belong to the first day, 4 and 5 to the second. Images 2, 4 and 5 appear in no
    // text.
    const entry_id = entries[digit < 4 ? 0 : 1]
    addRow('entry_attachments', { id: attachment_id, entry_id, storage_key: attachment_id, metadata })
    if (digit < 4) addRow('moment_attachments', { moment_id, attachment_id })
    addRow('thread_attachments', { thread_id, attachment_id })
  }
  // The text shows 3 before 1, and image 2, which it doesn't show, comes last.
  expect(getActiveImageAttachmentsForMoment(moment_id).map((item) => item.id)).toEqual([3, 1, 2].map(id))
  // The second day comes first, with 4 and 5. Within the first day the expected order is 1, 2, 3,
  // not the order of the blocks.
  expect(getActiveImageAttachmentsForThread(thread_id).map((item) => item.id)).toEqual([4, 5, 1, 2, 3].map(id))
  // Without readable content there are no blocks to sort by. The images must still be listed, now
  // as 1, 2, 3.
  getDatabase().exec(`update entries set content = '${UNREADABLE_TEXT}'`)
  expect(getActiveImageAttachmentsForMoment(moment_id).map((item) => item.id)).toEqual([1, 2, 3].map(id))
})
