import type { ChapterDocument, ChapterGalleryEdit } from '#shared/chapter-document.ts'
import { getDatabase } from '../db/connection.ts'

/**
 * The maximum number of moments stored with the images that the user has chosen for a scene. These moments are used to
 * find the matching scene when the chapter is written again.
 */
export const MAX_SOURCE_MOMENTS = 256

/**
 * Copies the images that the user has chosen from the previous version of a chapter to the new one. Each choice goes to
 * the scene that has most moments in common with it. A choice that fits no scene is kept, but no scene shows it.
 */
export function preserveChapterGalleryEdits(next: ChapterDocument, previous: ChapterDocument | null): ChapterDocument {
  const edits = (previous?.galleryEdits ?? []).map(relinkImages)
  const pairs = edits
    .flatMap((edit) => next.scenes.map((scene, position) => ({ edit, position, ...measureOverlap(edit, scene) })))
    .filter(({ overlap }) => overlap > 0)
    .sort(
      (a, b) =>
        b.score - a.score ||
        b.overlap - a.overlap ||
        (a.edit.id < b.edit.id ? -1 : Number(a.edit.id > b.edit.id)) ||
        a.position - b.position,
    )
  const editOfScene = new Map<number, string>()
  const placedEditIds = new Set<string>()
  for (const { edit, position } of pairs) {
    if (editOfScene.has(position) || placedEditIds.has(edit.id)) continue
    editOfScene.set(position, edit.id)
    placedEditIds.add(edit.id)
  }
  const { galleryEdits: _, ...document } = next
  const scenes = next.scenes.map(({ galleryEditId: _, ...scene }, position) => {
    const galleryEditId = editOfScene.get(position)
    return galleryEditId ? { ...scene, galleryEditId } : scene
  })
  return { ...document, scenes, ...(edits.length > 0 && { galleryEdits: edits }) }
}

/**
 * Removes deleted images from the user's choice, and links the others to their current moments. After a day is analysed
 * again, its images belong to new moments.
 */
function relinkImages(edit: ChapterGalleryEdit): ChapterGalleryEdit {
  const present = edit.gallery.images.filter(({ attachmentId }) => !isDeleted(attachmentId))
  const images = present.map(({ attachmentId, momentId }) => {
    const momentIds = findMomentsWithImage(attachmentId)
    return { attachmentId, momentId: momentIds.includes(momentId) ? momentId : (momentIds[0] ?? momentId) }
  })
  const anchors = new Set([...images.map(({ momentId }) => momentId), ...edit.sourceMomentIds])
  return { ...edit, sourceMomentIds: [...anchors].slice(0, MAX_SOURCE_MOMENTS), gallery: { ...edit.gallery, images } }
}

const isDeleted = (attachmentId: string) =>
  getDatabase().prepare('select 1 from entry_attachments where id = ? and deleted_at is not null').get(attachmentId) !==
  undefined

function findMomentsWithImage(attachmentId: string): string[] {
  return getDatabase()
    .prepare<[string], string>(`
      select moment_id from moment_attachments as link
      join moments on moments.id = moment_id and moments.deleted_at is null
      where attachment_id = ? and link.deleted_at is null order by moment_id`)
    .pluck()
    .all(attachmentId)
}

interface WithSourceMoments {
  sourceMomentIds?: string[]
}

function measureOverlap(edit: WithSourceMoments, scene: WithSourceMoments): { overlap: number; score: number } {
  const anchors = new Set(edit.sourceMomentIds)
  const sources = new Set(scene.sourceMomentIds)
  const overlap = [...anchors].filter((id) => sources.has(id)).length
  return { overlap, score: overlap / Math.max(1, anchors.size + sources.size - overlap) }
}
