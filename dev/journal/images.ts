/**
 * Creates the images of the sample journal. Most tests and benchmarks need only the database rows of the images, and
 * not the image files.
 */

import { randomBytes, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { link, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { EntryAttachmentRow, EntryRow } from '#db/records/journal.ts'
import type { MomentAttachmentRow, ThreadAttachmentRow } from '#db/records/memory.ts'
import { getAllActiveAttachmentFileRecords } from '#main/db-ops/image-attachments.ts'
import { getAttachmentPath, getAttachmentsDir } from '#main/paths.ts'
import { encryptAttachmentBytes } from '#services/attachments/envelope.ts'
import type { AttachmentMetadata } from '#services/attachments/metadata.ts'
import { createAttachmentUrl } from '#shared/attachments.ts'
import { TEST_USER_ID, testDek } from '../test-user.ts'
import type { DiaryDay } from './diary.ts'
import { createSeededRandom, type SeededRandom } from './random.ts'

/** The metadata of all sample images. `bytes` is fixed, so that it is known before the files are created. */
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
export function addImageToDay(day: DiaryDay, random: SeededRandom): ImageRows {
  const id = random.uuid()
  const name = `${random.pick(['morning', 'on the way', 'by the water', 'the view', 'evening'])}.jpg`
  insertImageBlock(day.entry, { url: createAttachmentUrl(id), name }, random)

  const { id: entry_id, updated_at, deleted_at, sync_status } = day.entry
  const metadata: AttachmentMetadata = { version: 1, originalName: name, ...IMAGE_PROPERTIES }
  const image: EntryAttachmentRow = {
    id,
    entry_id,
    attachment_type: 'image',
    storage_key: `${TEST_USER_ID}/${id}.ovat`,
    metadata: JSON.stringify(metadata),
    encryption_version: 1,
    analysis_status: day.moments.length > 0 ? 'analyzed' : 'not_analyzed',
    analysis_revision: 1,
    updated_at,
    deleted_at,
    sync_status,
  }
  return { image, links: day.moments.length > 0 ? linkImage(image, day, random) : null }
}

/** Adds an image block at a random place below the first block. */
function insertImageBlock(entry: EntryRow, { url, name }: { url: string; name: string }, random: SeededRandom): void {
  const blocks = JSON.parse(entry.content ?? '[]')
  const index = random.between(1, blocks.length)
  const props = { url, name, caption: '', showPreview: true, textAlignment: 'left' }
  blocks.splice(index, 0, { id: random.uuid(), type: 'image', props, children: [] })
  entry.content = JSON.stringify(blocks)
}

/** Links an image to a random moment of the day, and to the moment's first thread. */
function linkImage(
  image: EntryAttachmentRow,
  { moments, relations }: DiaryDay,
  random: SeededRandom,
): ImageRows['links'] {
  const { id: attachment_id, updated_at, deleted_at, sync_status } = image
  const columns = { attachment_id, updated_at, deleted_at, sync_status }
  const moment_id = random.pick(moments).id
  const thread_id = relations.find((relation) => relation.moment_id === moment_id)?.thread_id ?? ''
  return {
    moment: { ...columns, id: random.uuid(), moment_id },
    thread: { ...columns, id: random.uuid(), thread_id },
  }
}

/**
 * Creates an encrypted file for each image in the open journal. Many of these files are links to the same sample image,
 * because that is faster. The sample images are encrypted with the test user's key, but `convert` can encrypt them with
 * another key.
 */
export async function createImageFiles(convert = (image: Buffer) => image): Promise<void> {
  const sampleFolder = await getSampleImageFolder()
  const sampleNames = await readdir(sampleFolder)
  const images = getAllActiveAttachmentFileRecords()
  await mkdir(getAttachmentsDir(), { recursive: true })
  await Promise.all(
    sampleNames.map(async (sampleName, sampleIndex) => {
      const imagesOfSample = images.filter((_, index) => index % sampleNames.length === sampleIndex)
      const paths = imagesOfSample.map(({ id }) => getAttachmentPath(id))
      await writeOnceAndLink(paths, convert(await readFile(join(sampleFolder, sampleName))))
    }),
  )
}

async function writeOnceAndLink([firstPath, ...otherPaths]: string[], content: Buffer): Promise<void> {
  if (!firstPath) return
  await writeFile(firstPath, content)
  await Promise.all(otherPaths.map((path) => link(firstPath, path)))
}

/** Returns a folder with encrypted sample images. It is kept in the system's temporary folder and reused. */
async function getSampleImageFolder(): Promise<string> {
  const folder = join(tmpdir(), `orvale-pictures-${IMAGE_PROPERTIES.bytes}`)
  if (existsSync(folder)) return folder
  const temporaryFolder = `${folder}.${randomUUID()}`
  await mkdir(temporaryFolder)
  const random = createSeededRandom(3)
  const landscapes = Array.from({ length: DISTINCT_IMAGES }, () => createLandscapeSvg(random))
  await Promise.all(
    landscapes.map(async (svg, index) => {
      const image = await createJpeg(svg)
      await writeFile(join(temporaryFolder, `${index}.ovat`), encryptAttachmentBytes(image, testDek()))
    }),
  )
  await rename(temporaryFolder, folder)
  return folder
}

/** Converts a drawing to a JPEG file, and makes the file as large as a typical photo. */
async function createJpeg(svg: string): Promise<Buffer> {
  // Import sharp only when it is needed, because it would add to the memory that benchmarks measure.
  const { default: sharp } = await import('sharp')
  const image = await sharp(Buffer.from(svg)).jpeg({ quality: 88 }).toBuffer()
  const padding = randomBytes(IMAGE_PROPERTIES.bytes - image.length) // decoders ignore what follows the image
  return Buffer.concat([image, padding])
}

const SKIES = [
  ['#f6d5b8', '#e98f76', '#5b4a6f'],
  ['#dcebf2', '#9cc3d8', '#3d6478'],
  ['#fbe6c2', '#f0b27a', '#6d5a4d'],
  ['#cfd6e6', '#7d8fb8', '#2e3854'],
  ['#eef0dc', '#b5c99a', '#4c6444'],
] as const

/** Returns an SVG image of some hills under a low sun. */
function createLandscapeSvg(random: SeededRandom): string {
  const { width, height } = IMAGE_PROPERTIES
  const [light, middle, dark] = random.pick(SKIES)
  const hills = [0.45, 0.58, 0.7, 0.84].map((level, depth) => {
    const opacity = 0.25 + depth * 0.2
    const points = Array.from({ length: 9 }, (_, step) => {
      const x = (step * width) / 8
      const y = Math.round(height * (level + random.between(-6, 6) / 100))
      return `${x},${y}`
    })
    return `<polygon points="0,${height} ${points.join(' ')} ${width},${height}" fill="${dark}" opacity="${opacity}"/>`
  })
  const sun = `cx="${random.between(150, width - 150)}" cy="${random.between(180, 380)}" r="${random.between(30, 80)}"`
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <linearGradient id="sky" x2="0" y2="1"><stop stop-color="${middle}"/><stop offset="0.6" stop-color="${light}"/></linearGradient>
    <rect width="100%" height="100%" fill="url(#sky)"/><circle ${sun} fill="#fffaf0" opacity="0.9"/>${hills.join('')}
  </svg>`
}
