/** Which images a section of a chapter shows. */

import type { ChapterDocument, ChapterGalleryEdit, ChapterNarrativeScene } from '#shared/chapter-document.ts'
import type { ChapterGallery, ChapterImage } from '#shared/chapter-gallery.ts'
import type { ChapterImageCandidate } from '#shared/synthesis.ts'
import { dayFormat } from '../../ui/day-format.ts'

/** What the user chose for the scene, or the suggestion without what was chosen for another one. */
export function resolveSceneGallery(
  { gallery, galleryEditId }: ChapterNarrativeScene,
  galleryEdits: ChapterGalleryEdit[],
): ChapterGallery {
  const own = galleryEdits.find(({ id }) => id === galleryEditId)
  if (own) return own.gallery
  const chosen = new Set(galleryEdits.flatMap((edit) => edit.gallery.images).map(({ attachmentId }) => attachmentId))
  const { layout, images } = gallery ?? { layout: 'auto', images: [] }
  return { layout, images: images.filter(({ attachmentId }) => !chosen.has(attachmentId)) }
}

/** Images that were chosen for a scene which a rewritten chapter no longer has. */
export function galleriesWithoutScene({ scenes, galleryEdits = [] }: ChapterDocument): ChapterGalleryEdit[] {
  const shown = new Set(scenes.map(({ galleryEditId }) => galleryEditId))
  return galleryEdits.filter(({ id, gallery }) => !shown.has(id) && gallery.images.length > 0)
}

export interface GalleryItem {
  image: ChapterImage
  /** Unknown while they load, and when the image has left its moment. */
  details: ChapterImageCandidate | undefined
}

export function toGalleryItems(images: ChapterImage[], candidates: ChapterImageCandidate[] = []): GalleryItem[] {
  return images.map((image) => ({
    image,
    details: candidates.find(({ id, momentId }) => id === image.attachmentId && momentId === image.momentId),
  }))
}

/** "Mar 7, 2025", as the user writes dates. */
export const formatShortDay = dayFormat({ month: 'short', day: 'numeric', year: 'numeric' })
