/**
 * Lets the user choose the images for a section of a chapter. They replace the images that were chosen automatically
 * when the chapter was written. A chapter is a text that the AI writes about a month.
 */

import { randomUUID } from 'node:crypto'
import {
  type ChapterDocument,
  type ChapterGalleryEdit,
  type ChapterNarrativeScene,
  parseStoredChapterDocument,
} from '#shared/chapter-document.ts'
import type { ChapterGallery, ChapterImage } from '#shared/chapter-gallery.ts'
import type {
  ChapterGalleryOptions,
  ChapterImageCandidate,
  SaveChapterGalleryInput,
  SynthesisPeriod,
} from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { MAX_SOURCE_MOMENTS } from './chapter-gallery-edits.ts'
import { getChapterImagesForMoments } from './chapter-images.ts'
import { writeSynthesisChangeLog } from './chapter-staleness.ts'
import { getSynthesis, type StoredChapter } from './chapters.ts'
import { isUnchangedSince, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'

const MAX_GALLERY_EDITS = 100

/**
 * The section of a chapter whose images the user is choosing. It is either a scene, or a saved gallery whose scene no
 * longer exists.
 */
interface ChapterGalleryTarget {
  row: StoredChapter
  document: ChapterDocument
  scene: ChapterNarrativeScene | undefined
  /** The images that the user has already chosen for this section, if any. */
  edit: ChapterGalleryEdit | undefined
  /** The ids of the moments from which the section was written. */
  sourceIds: string[]
  images: ChapterImageCandidate[]
}

function getTarget(period: SynthesisPeriod, targetId: string): ChapterGalleryTarget {
  const row = getSynthesis(period)
  const document = row && parseStoredChapterDocument(row.content, period)
  if (!document) throw new Error('This chapter is unavailable')
  const { scene, edit } = findSceneAndEdit(document, targetId)
  const sceneMomentIds = scene?.sourceMomentIds ?? []
  const editMomentIds = edit?.sourceMomentIds ?? []
  const sourceIds = [...new Set([...sceneMomentIds, ...editMomentIds])]
  const images = getChapterImagesForMoments(sourceIds, period.key)
  return { row, document, scene, edit, sourceIds, images }
}

/**
 * Finds a section (scene) of the chapter, and the user's choice of images for it. If the section no longer exists, `id`
 * is the id of this choice.
 */
function findSceneAndEdit(
  { scenes, galleryEdits = [] }: ChapterDocument,
  id: string,
): Pick<ChapterGalleryTarget, 'scene' | 'edit'> {
  const scene = scenes.find((candidate) => candidate.id === id)
  if (scene) return { scene, edit: galleryEdits.find((edit) => edit.id === scene.galleryEditId) }
  const editWithoutScene = galleryEdits.find((edit) => edit.id === id)
  if (!editWithoutScene) throw new Error('This section has changed. Reopen the image editor.')
  return { scene: undefined, edit: editWithoutScene }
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
    const otherEdits = (document.galleryEdits ?? []).filter((edit) => edit !== target.edit)
    const newEdit = gallery && createGalleryEdit(target, otherEdits, gallery)
    const changedDocument: ChapterDocument = {
      ...document,
      scenes: document.scenes.map((other) => (other === scene ? { ...other, galleryEditId: newEdit?.id } : other)),
      galleryEdits: newEdit ? [...otherEdits, newEdit] : otherEdits,
    }
    updateRow('syntheses', row.id, { content: JSON.stringify(changedDocument) }, nextWriteTime())
    writeSynthesisChangeLog(row.id)
  })()
  notifyLocalWrite('chapter gallery')
}

function createGalleryEdit(
  target: ChapterGalleryTarget,
  otherEdits: ChapterGalleryEdit[],
  gallery: ChapterGallery,
): ChapterGalleryEdit {
  const { scene, edit } = target
  const images = uniqueChapterImages(gallery.images)
  validateChosenImages(images, target, otherEdits)
  if (otherEdits.length >= MAX_GALLERY_EDITS) throw new Error('Remove an unused saved gallery before adding another.')
  const sourceMomentIds = new Set([...images.map(({ momentId }) => momentId), ...target.sourceIds])
  return {
    id: edit?.id ?? randomUUID(),
    title: scene?.title ?? edit?.title ?? '',
    sourceMomentIds: [...sourceMomentIds].slice(0, MAX_SOURCE_MOMENTS),
    gallery: { ...gallery, images },
  }
}

function validateChosenImages(
  chosenImages: ChapterImage[],
  { images, edit }: ChapterGalleryTarget,
  otherEdits: ChapterGalleryEdit[],
) {
  const availableImages = images.map(({ id, momentId }) => ({ attachmentId: id, momentId }))
  const allowedImages = [...availableImages, ...(edit?.gallery.images ?? [])]
  const imagesOfOtherSections = otherEdits.flatMap(({ gallery }) => gallery.images)
  for (const { attachmentId, momentId } of chosenImages) {
    if (!allowedImages.some((image) => image.attachmentId === attachmentId && image.momentId === momentId)) {
      throw new Error('An image is no longer linked to this section. Reopen the image editor.')
    }
    if (imagesOfOtherSections.some((image) => image.attachmentId === attachmentId)) {
      throw new Error('An image is already selected in another section. Remove it there first.')
    }
  }
}

/** Removes repeated images. An image that was chosen for several moments stays with the first of them. */
export function uniqueChapterImages(images: ChapterImage[]): ChapterImage[] {
  const imageById = new Map<string, ChapterImage>()
  for (const image of images) {
    if (!imageById.has(image.attachmentId)) imageById.set(image.attachmentId, image)
  }
  return [...imageById.values()]
}
