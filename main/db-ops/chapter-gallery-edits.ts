import type { ChapterDocument, ChapterGalleryEdit } from '#shared/chapter-document.ts'
import { getDatabase } from '../db/connection.ts'

/**
 * The maximum number of moment ids that are stored with the user's choice of images for a scene. After the chapter has
 * been written again, these ids tell which scene the images belong to.
 */
export const MAX_SOURCE_MOMENTS = 256

/**
 * Copies the user's choices of images from the previous version of a chapter to the new one. The new version can have
 * other sections (scenes). So each choice is assigned to the new scene that best matches the moments of its old scene.
 * A choice that fits no new scene is kept, but isn't shown.
 */
export function preserveChapterGalleryEdits(next: ChapterDocument, previous: ChapterDocument | null): ChapterDocument {
  const edits = (previous?.galleryEdits ?? []).map(relinkImages)
  const editIdByScene = assignEditsToScenes(edits, next.scenes)
  const scenes = next.scenes.map((scene, index) => ({ ...scene, galleryEditId: editIdByScene.get(index) }))
  const chapter: ChapterDocument = { ...next, scenes, galleryEdits: edits }
  if (edits.length === 0) delete chapter.galleryEdits
  return chapter
}

interface Match {
  editId: string
  sceneIndex: number
  /** The number of moments that belong both to the scene and to the user's choice of images. */
  sharedMoments: number
  /** The Jaccard similarity of the scene's moments and the moments stored with the user's choice of images. */
  similarity: number
}

/**
 * Finds the best scene for each of the user's choices of images. Returns a map from the index of the scene to the id of
 * the choice.
 */
function assignEditsToScenes(edits: ChapterGalleryEdit[], scenes: ChapterDocument['scenes']): Map<number, string> {
  const matches = edits.flatMap((edit) => scenes.map((scene, sceneIndex) => rateMatch(edit, scene, sceneIndex)))
  const bestFirst = matches.filter(({ sharedMoments }) => sharedMoments > 0).sort(compareMatches)
  const editIdByScene = new Map<number, string>()
  const assignedEditIds = new Set<string>()
  for (const { editId, sceneIndex } of bestFirst) {
    if (editIdByScene.has(sceneIndex) || assignedEditIds.has(editId)) continue
    editIdByScene.set(sceneIndex, editId)
    assignedEditIds.add(editId)
  }
  return editIdByScene
}

function rateMatch(edit: ChapterGalleryEdit, scene: ChapterDocument['scenes'][number], sceneIndex: number): Match {
  const editMoments = new Set(edit.sourceMomentIds)
  const sceneMoments = new Set(scene.sourceMomentIds)
  const sharedMoments = [...editMoments].filter((id) => sceneMoments.has(id)).length
  const allMoments = editMoments.size + sceneMoments.size - sharedMoments
  return { editId: edit.id, sceneIndex, sharedMoments, similarity: sharedMoments / Math.max(1, allMoments) }
}

function compareMatches(a: Match, b: Match): number {
  if (a.similarity !== b.similarity) return b.similarity - a.similarity
  if (a.sharedMoments !== b.sharedMoments) return b.sharedMoments - a.sharedMoments
  if (a.editId !== b.editId) return a.editId < b.editId ? -1 : 1
  return a.sceneIndex - b.sceneIndex
}

/**
 * Removes deleted images from the user's choice, and links the others to their current moments. After a day is analysed
 * again, its images belong to new moments.
 */
function relinkImages(edit: ChapterGalleryEdit): ChapterGalleryEdit {
  const remainingImages = edit.gallery.images.filter(({ attachmentId }) => !isImageDeleted(attachmentId))
  const images = remainingImages.map(({ attachmentId, momentId }) => {
    const currentMomentIds = findMomentsWithImage(attachmentId)
    if (currentMomentIds.includes(momentId)) return { attachmentId, momentId }
    return { attachmentId, momentId: currentMomentIds[0] ?? momentId }
  })
  const momentIds = new Set([...images.map(({ momentId }) => momentId), ...edit.sourceMomentIds])
  const sourceMomentIds = [...momentIds].slice(0, MAX_SOURCE_MOMENTS)
  return { ...edit, sourceMomentIds, gallery: { ...edit.gallery, images } }
}

function isImageDeleted(attachmentId: string): boolean {
  const findDeletedImage = getDatabase().prepare(
    'select 1 from entry_attachments where id = ? and deleted_at is not null',
  )
  return findDeletedImage.get(attachmentId) !== undefined
}

function findMomentsWithImage(attachmentId: string): string[] {
  return getDatabase()
    .prepare<[string], string>(`
      select moment_id from moment_attachments as link
      join moments on moments.id = moment_id and moments.deleted_at is null
      where attachment_id = ? and link.deleted_at is null order by moment_id`)
    .pluck()
    .all(attachmentId)
}
