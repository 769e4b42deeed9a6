/**
 * Lets the user choose the images for a section of a chapter. They replace the images that were chosen automatically
 * when the chapter was written.
 */

import { randomUUID } from 'node:crypto'
import {
  type ChapterDocument,
  type ChapterGalleryEdit,
  type ChapterNarrativeScene,
  parseStoredChapterDocument,
} from '#shared/chapter-document.ts'
import type { ChapterImage } from '#shared/chapter-gallery.ts'
import type {
  ChapterGalleryOptions,
  ChapterImageCandidate,
  SaveChapterGalleryInput,
  SynthesisPeriod,
} from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { MAX_SOURCE_MOMENTS } from './chapter-gallery-edits.ts'
import { getChapterImagesForMoments } from './chapter-images.ts'
import { getSynthesis, type StoredChapter } from './chapters.ts'
import { isUnchangedSince, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'
import { writeSynthesisChangeLog } from './staleness.ts'

const MAX_GALLERY_EDITS = 100

/**
 * The section of a chapter whose images the user is choosing. It is either a scene, or a saved gallery whose scene no
 * longer exists.
 */
interface ChapterGalleryTarget {
  row: StoredChapter
  document: ChapterDocument
  scene: ChapterNarrativeScene | undefined
  edit: ChapterGalleryEdit | undefined
  sourceIds: string[]
  /** The images that the user can choose from. */
  images: ChapterImageCandidate[]
}

function getTarget(period: SynthesisPeriod, targetId: string): ChapterGalleryTarget {
  const row = getSynthesis(period)
  const document = row && parseStoredChapterDocument(row.content, period)
  if (!document) throw new Error('This chapter is unavailable')
  const edits = document.galleryEdits ?? []
  const scene = document.scenes.find(({ id }) => id === targetId)
  const edit =
    edits.find(({ id }) => id === scene?.galleryEditId) ?? (scene ? undefined : edits.find(({ id }) => id === targetId))
  if (!scene && !edit) throw new Error('This section has changed. Reopen the image editor.')
  const sourceIds = [...new Set([...(scene?.sourceMomentIds ?? []), ...(edit?.sourceMomentIds ?? [])])]
  return { row, document, scene, edit, sourceIds, images: getChapterImagesForMoments(sourceIds, period.key) }
}

export function getChapterGalleryOptions(period: SynthesisPeriod, targetId: string): ChapterGalleryOptions {
  const { row, images } = getTarget(period, targetId)
  return { updatedAt: row.updated_at, images }
}

export function saveChapterGallery({ period, targetId, expectedUpdatedAt, gallery }: SaveChapterGalleryInput): void {
  getDatabase().transaction(() => {
    const target = getTarget(period, targetId)
    const { row, document, scene } = target
    if (!isUnchangedSince('syntheses', row.id, expectedUpdatedAt)) {
      throw new Error('This chapter changed while editing. Close and reopen the image editor.')
    }
    const others = (document.galleryEdits ?? []).filter((edit) => edit !== target.edit)
    const saved =
      gallery && createGalleryEdit(target, others, { ...gallery, images: uniqueChapterImages(gallery.images) })
    const changed: ChapterDocument = {
      ...document,
      scenes: document.scenes.map((other) => (other === scene ? { ...other, galleryEditId: saved?.id } : other)),
      galleryEdits: saved ? [...others, saved] : others,
    }
    updateRow('syntheses', row.id, { content: JSON.stringify(changed) }, nextWriteTime())
    writeSynthesisChangeLog(row.id)
  })()
  notifyLocalWrite('chapter gallery')
}

function createGalleryEdit(
  { scene, edit, sourceIds, images }: ChapterGalleryTarget,
  others: ChapterGalleryEdit[],
  gallery: ChapterGalleryEdit['gallery'],
): ChapterGalleryEdit {
  const known = [...images.map(({ id: attachmentId, momentId }) => ({ attachmentId, momentId }))]
  const allowed = [...known, ...(edit?.gallery.images ?? [])]
  const taken = new Set(others.flatMap((other) => other.gallery.images).map(({ attachmentId }) => attachmentId))
  for (const { attachmentId, momentId } of gallery.images) {
    if (!allowed.some((image) => image.attachmentId === attachmentId && image.momentId === momentId)) {
      throw new Error('An image is no longer linked to this section. Reopen the image editor.')
    }
    if (taken.has(attachmentId)) {
      throw new Error('An image is already selected in another section. Remove it there first.')
    }
  }
  if (others.length >= MAX_GALLERY_EDITS) throw new Error('Remove an unused saved gallery before adding another.')
  const anchors = new Set([...gallery.images.map(({ momentId }) => momentId), ...sourceIds])
  return {
    id: edit?.id ?? randomUUID(),
    title: scene?.title ?? edit?.title ?? '',
    sourceMomentIds: [...anchors].slice(0, MAX_SOURCE_MOMENTS),
    gallery,
  }
}

/** Removes repeated images. An image that was chosen for several moments stays with the first of them. */
export function uniqueChapterImages(images: ChapterImage[]): ChapterImage[] {
  const byAttachment = new Map<string, ChapterImage>()
  for (const image of images) if (!byAttachment.has(image.attachmentId)) byAttachment.set(image.attachmentId, image)
  return [...byAttachment.values()]
}
