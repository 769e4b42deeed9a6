/** Selects the images that each scene of a chapter shows. */

import type { ChapterDocument, ChapterGalleryEdit, ChapterNarrativeScene } from '#shared/chapter-document.ts'
import type { ChapterGallery, ChapterImage } from '#shared/chapter-gallery.ts'
import type { ChapterImageCandidate } from '#shared/synthesis.ts'
import { createDayFormatter } from '../../ui/day-format.ts'

/**
 * Returns the images that the user has chosen for a scene. If there are none, returns the suggested images, but without
 * those that the user has chosen for another scene.
 */
export function resolveSceneGallery(
  { gallery, galleryEditId }: ChapterNarrativeScene,
  galleryEdits: ChapterGalleryEdit[],
): ChapterGallery {
  const chosenGallery = galleryEdits.find(({ id }) => id === galleryEditId)?.gallery
  if (chosenGallery) return chosenGallery

  const imagesInOtherScenes = galleryEdits.flatMap((edit) => edit.gallery.images)
  const idsInOtherScenes = new Set(imagesInOtherScenes.map(({ attachmentId }) => attachmentId))
  const suggestedGallery: ChapterGallery = gallery ?? { layout: 'auto', images: [] }
  return {
    layout: suggestedGallery.layout,
    images: suggestedGallery.images.filter(({ attachmentId }) => !idsInOtherScenes.has(attachmentId)),
  }
}

/**
 * Returns the images that the user has chosen for scenes which no longer exist, because the chapter was written again.
 */
export function findGalleriesWithoutScene({ scenes, galleryEdits = [] }: ChapterDocument): ChapterGalleryEdit[] {
  const idsInScenes = new Set(scenes.map(({ galleryEditId }) => galleryEditId))
  return galleryEdits.filter(({ id, gallery }) => !idsInScenes.has(id) && gallery.images.length > 0)
}

export interface GalleryItem {
  image: ChapterImage
  /** Undefined while the details are loading, and if the image no longer belongs to the moment. */
  details: ChapterImageCandidate | undefined
}

export function toGalleryItems(images: ChapterImage[], candidates: ChapterImageCandidate[] = []): GalleryItem[] {
  return images.map((image) => ({
    image,
    details: candidates.find(({ id, momentId }) => id === image.attachmentId && momentId === image.momentId),
  }))
}

/** Returns a date such as "Mar 7, 2025" in the user's language. */
export const formatShortDay = createDayFormatter({ month: 'short', day: 'numeric', year: 'numeric' })
