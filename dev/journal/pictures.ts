/** The images of the made-up journal. Its rows need no files; `placePictures` adds them where they are looked at. */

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
import type { StoryDay } from './story.ts'

/** All pictures have one size in bytes, so that the rows can be written without painting. */
const PICTURE = { mimeType: 'image/jpeg', extension: 'jpg', width: 1200, height: 900, bytes: 150_000 } as const
const DIFFERENT_PICTURES = 48

export interface Illustration {
  image: EntryAttachmentRow
  links: { moment: MomentAttachmentRow; thread: ThreadAttachmentRow } | null
}

/** Adds a picture to a day's text and ties it to one of its moments. */
export function illustrate({ entry, moments, relations }: StoryDay, chance: Chance): Illustration {
  const id = chance.uuid()
  const name = `${chance.pick(['morning', 'on the way', 'by the water', 'the view', 'evening'])}.jpg`
  const blocks = JSON.parse(entry.content ?? '[]')
  const props = { url: createAttachmentUrl(id), name, caption: '', showPreview: true, textAlignment: 'left' }
  blocks.splice(chance.between(1, blocks.length), 0, { id: chance.uuid(), type: 'image', props, children: [] })
  entry.content = JSON.stringify(blocks)

  const { updated_at, deleted_at, sync_status } = entry
  const written = { updated_at, deleted_at, sync_status }
  const metadata: AttachmentMetadata = { version: 1, originalName: name, ...PICTURE }
  const image: EntryAttachmentRow = {
    ...written,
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
  const moment_id = chance.pick(moments).id
  const thread_id = relations.find((relation) => relation.moment_id === moment_id)?.thread_id ?? ''
  const moment = { ...written, id: chance.uuid(), moment_id, attachment_id: id }
  return { image, links: { moment, thread: { ...written, id: chance.uuid(), thread_id, attachment_id: id } } }
}

/**
 * Gives every image of the open journal its encrypted file. There are only some different ones, so it is quick. Encrypted
 * for the test user, unless `adapt` changes them.
 */
export async function placePictures(adapt = (picture: Buffer) => picture): Promise<void> {
  const gallery = await paintedGallery()
  await mkdir(getAttachmentsDir(), { recursive: true })
  const painted = await readdir(gallery)
  const images = getAllActiveAttachmentFileRecords()
  await Promise.all(
    painted.map(async (name, index) => {
      const [first, ...others] = images.filter((_, place) => place % painted.length === index)
      if (!first) return
      await writeFile(getAttachmentPath(first.id), adapt(await readFile(join(gallery, name))))
      await Promise.all(others.map(({ id }) => link(getAttachmentPath(first.id), getAttachmentPath(id))))
    }),
  )
}

/** Painted and encrypted once, and kept in the system's temporary folder. */
async function paintedGallery(): Promise<string> {
  const gallery = join(tmpdir(), `orvale-pictures-${PICTURE.bytes}`)
  const isPainted = await readdir(gallery).then(
    () => true,
    () => false,
  )
  if (isPainted) return gallery
  const { default: sharp } = await import('sharp') // only here, since it takes memory from what is measured
  const unfinished = `${gallery}.${randomUUID()}`
  await mkdir(unfinished)
  const chance = createChance(3)
  const landscapes = Array.from({ length: DIFFERENT_PICTURES }, () => drawLandscape(chance))
  await Promise.all(
    landscapes.map(async (landscape, index) => {
      const picture = await sharp(Buffer.from(landscape)).jpeg({ quality: 88 }).toBuffer()
      // Drawings are smaller than photos. Decoders stop at a picture's end and never see the rest.
      const photo = Buffer.concat([picture, randomBytes(PICTURE.bytes - picture.length)])
      await writeFile(join(unfinished, `${index}.ovat`), encryptAttachmentBytes(photo, testDek()))
    }),
  )
  await rename(unfinished, gallery)
  return gallery
}

const SKIES = [
  ['#f6d5b8', '#e98f76', '#5b4a6f'],
  ['#dcebf2', '#9cc3d8', '#3d6478'],
  ['#fbe6c2', '#f0b27a', '#6d5a4d'],
  ['#cfd6e6', '#7d8fb8', '#2e3854'],
  ['#eef0dc', '#b5c99a', '#4c6444'],
] as const

/** Hills one behind the other, under a low sun. */
function drawLandscape(chance: Chance): string {
  const { width, height } = PICTURE
  const [light, middle, dark] = chance.pick(SKIES)
  const hills = [0.45, 0.58, 0.7, 0.84].map((level, depth) => {
    const points = Array.from({ length: 9 }, (_, step) => {
      return `${(step * width) / 8},${Math.round(height * (level + chance.between(-6, 6) / 100))}`
    })
    return `<polygon points="0,${height} ${points.join(' ')} ${width},${height}" fill="${dark}" opacity="${0.25 + depth * 0.2}"/>`
  })
  const sun = `cx="${chance.between(150, width - 150)}" cy="${chance.between(180, 380)}" r="${chance.between(30, 80)}"`
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <linearGradient id="sky" x2="0" y2="1"><stop stop-color="${middle}"/><stop offset="0.6" stop-color="${light}"/></linearGradient>
    <rect width="100%" height="100%" fill="url(#sky)"/><circle ${sun} fill="#fffaf0" opacity="0.9"/>${hills.join('')}
  </svg>`
}
