/** The images that the user chooses for a section of a chapter, in place of those that it was written with. */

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
import { getChapterImagesForMoments } from './chapter-images.ts'
import { getSynthesis, type StoredChapter } from './chapters.ts'
import { MAX_ANCHORS } from './gallery-carry-over.ts'
import { isUnchangedSince, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'
import { writeSynthesisChangeLog } from './staleness.ts'

const MAX_EDITS = 100

/** A section of a chapter: a scene, a gallery that was saved for it, or one that no scene shows any more. */
interface ChapterGalleryTarget {
  row: StoredChapter
  document: ChapterDocument
  scene: ChapterNarrativeScene | undefined
  edit: ChapterGalleryEdit | undefined
  sourceIds: string[]
  /** What can be chosen. */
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
    const saved = gallery && chooseImages(target, others, { ...gallery, images: uniqueChapterImages(gallery.images) })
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

function chooseImages(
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
  if (others.length >= MAX_EDITS) throw new Error('Remove an unused saved gallery before adding another.')
  const anchors = new Set([...gallery.images.map(({ momentId }) => momentId), ...sourceIds])
  return {
    id: edit?.id ?? randomUUID(),
    title: scene?.title ?? edit?.title ?? '',
    sourceMomentIds: [...anchors].slice(0, MAX_ANCHORS),
    gallery,
  }
}

/** An image is shown once, by the moment that it was chosen for first. */
export function uniqueChapterImages(images: ChapterImage[]): ChapterImage[] {
  const byAttachment = new Map<string, ChapterImage>()
  for (const image of images) if (!byAttachment.has(image.attachmentId)) byAttachment.set(image.attachmentId, image)
  return [...byAttachment.values()]
}
