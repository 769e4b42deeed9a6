/** Creates the images of the sample journal. Most tests and benchmarks need only their rows, and not the files. */

import { randomBytes, randomUUID } from 'node:crypto'
import { link, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { EntryAttachmentRow } from '#db/records/journal.ts'
import type { MomentAttachmentRow, ThreadAttachmentRow } from '#db/records/memory.ts'
import { getAllActiveAttachmentFileRecords } from '#main/db-ops/galleries.ts'
import { getAttachmentPath, getAttachmentsDir } from '#main/paths.ts'
import { encryptAttachmentBytes } from '#services/attachments/envelope.ts'
import type { AttachmentMetadata } from '#services/attachments/metadata.ts'
import { createAttachmentUrl } from '#shared/attachments.ts'
import { TEST_USER_ID, testDek } from '../test-user.ts'
import { type Chance, createChance } from './chance.ts'
import type { DiaryDay } from './diary.ts'

/** The metadata of all images. They have the same length, so the rows can be written without creating the files. */
const IMAGE_PROPERTIES = { mimeType: 'image/jpeg', extension: 'jpg', width: 1200, height: 900, bytes: 150_000 } as const
const DISTINCT_IMAGES = 48

export interface ImageRows {
  image: EntryAttachmentRow
  links: { moment: MomentAttachmentRow; thread: ThreadAttachmentRow } | null
}

/**
 * Adds an image to the text of a day, and returns the rows to insert for it. If the day has moments, the image is
 * linked to one of them.
 */
export function addImageToDay({ entry, moments, relations }: DiaryDay, random: Chance): ImageRows {
  const id = random.uuid()
  const name = `${random.pick(['morning', 'on the way', 'by the water', 'the view', 'evening'])}.jpg`
  const blocks = JSON.parse(entry.content ?? '[]')
  const props = { url: createAttachmentUrl(id), name, caption: '', showPreview: true, textAlignment: 'left' }
  blocks.splice(random.between(1, blocks.length), 0, { id: random.uuid(), type: 'image', props, children: [] })
  entry.content = JSON.stringify(blocks)

  const { updated_at, deleted_at, sync_status } = entry
  const syncColumns = { updated_at, deleted_at, sync_status }
  const metadata: AttachmentMetadata = { version: 1, originalName: name, ...IMAGE_PROPERTIES }
  const image: EntryAttachmentRow = {
    ...syncColumns,
    id,
    entry_id: entry.id,
    attachment_type: 'image',
    storage_key: `${TEST_USER_ID}/${id}.ovat`,
    metadata: JSON.stringify(metadata),
    encryption_version: 1,
    analysis_status: moments.length > 0 ? 'analyzed' : 'not_analyzed',
    analysis_revision: 1,
  }
  if (moments.length === 0) return { image, links: null }
  const moment_id = random.pick(moments).id
  const thread_id = relations.find((relation) => relation.moment_id === moment_id)?.thread_id ?? ''
  const moment = { ...syncColumns, id: random.uuid(), moment_id, attachment_id: id }
  return { image, links: { moment, thread: { ...syncColumns, id: random.uuid(), thread_id, attachment_id: id } } }
}

/**
 * Creates the encrypted files of all images in the open journal. Many are links to the same file, which is faster. They
 * are encrypted with the test user's key. `convert` can encrypt them with another one.
 */
export async function createImageFiles(convert = (image: Buffer) => image): Promise<void> {
  const folder = await getSampleImagesFolder()
  await mkdir(getAttachmentsDir(), { recursive: true })
  const sampleNames = await readdir(folder)
  const images = getAllActiveAttachmentFileRecords()
  await Promise.all(
    sampleNames.map(async (name, index) => {
      const [first, ...others] = images.filter((_, imageIndex) => imageIndex % sampleNames.length === index)
      if (!first) return
      await writeFile(getAttachmentPath(first.id), convert(await readFile(join(folder, name))))
      await Promise.all(others.map(({ id }) => link(getAttachmentPath(first.id), getAttachmentPath(id))))
    }),
  )
}

/** Returns a folder with encrypted sample images. It is kept in the system's temporary folder and reused. */
async function getSampleImagesFolder(): Promise<string> {
  const folder = join(tmpdir(), `orvale-pictures-${IMAGE_PROPERTIES.bytes}`)
  const exists = await readdir(folder).then(
    () => true,
    () => false,
  )
  if (exists) return folder
  // Import sharp only when it is needed, because it would add to the memory that benchmarks measure.
  const { default: sharp } = await import('sharp')
  const temporaryFolder = `${folder}.${randomUUID()}`
  await mkdir(temporaryFolder)
  const random = createChance(3)
  const landscapes = Array.from({ length: DISTINCT_IMAGES }, () => createLandscapeSvg(random))
  await Promise.all(
    landscapes.map(async (landscape, index) => {
      const image = await sharp(Buffer.from(landscape)).jpeg({ quality: 88 }).toBuffer()
      // Add random bytes until the file is as large as a photo. Decoders ignore everything after the image's end.
      const paddedImage = Buffer.concat([image, randomBytes(IMAGE_PROPERTIES.bytes - image.length)])
      await writeFile(join(temporaryFolder, `${index}.ovat`), encryptAttachmentBytes(paddedImage, testDek()))
    }),
  )
  await rename(temporaryFolder, folder)
  return folder
}

const SKIES = [
  ['#f6d5b8', '#e98f76', '#5b4a6f'],
  ['#dcebf2', '#9cc3d8', '#3d6478'],
  ['#fbe6c2', '#f0b27a', '#6d5a4d'],
  ['#cfd6e6', '#7d8fb8', '#2e3854'],
  ['#eef0dc', '#b5c99a', '#4c6444'],
] as const

/** Returns an SVG image of some hills under a low sun. */
function createLandscapeSvg(random: Chance): string {
  const { width, height } = IMAGE_PROPERTIES
  const [light, middle, dark] = random.pick(SKIES)
  const hills = [0.45, 0.58, 0.7, 0.84].map((level, depth) => {
    const points = Array.from({ length: 9 }, (_, step) => {
      return `${(step * width) / 8},${Math.round(height * (level + random.between(-6, 6) / 100))}`
    })
    return `<polygon points="0,${height} ${points.join(' ')} ${width},${height}" fill="${dark}" opacity="${0.25 + depth * 0.2}"/>`
  })
  const sun = `cx="${random.between(150, width - 150)}" cy="${random.between(180, 380)}" r="${random.between(30, 80)}"`
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <linearGradient id="sky" x2="0" y2="1"><stop stop-color="${middle}"/><stop offset="0.6" stop-color="${light}"/></linearGradient>
    <rect width="100%" height="100%" fill="url(#sky)"/><circle ${sun} fill="#fffaf0" opacity="0.9"/>${hills.join('')}
  </svg>`
}
