import type { ChapterDocument, ChapterGalleryEdit } from '#shared/chapter-document.ts'
import { getDatabase } from '../db/connection.ts'

/** How many moments a choice can name, by which it finds its scene again. */
export const MAX_ANCHORS = 256

/**
 * A rewritten chapter keeps the galleries that the user chose. Each goes to the scene that tells most of its moments; one
 * that fits none stays in the chapter by itself.
 */
export function preserveChapterGalleryEdits(next: ChapterDocument, previous: ChapterDocument | null): ChapterDocument {
  const edits = (previous?.galleryEdits ?? []).map(followImages)
  const pairs = edits
    .flatMap((edit) => next.scenes.map((scene, position) => ({ edit, position, ...compare(edit, scene) })))
    .filter(({ overlap }) => overlap > 0)
    .sort(
      (a, b) =>
        b.score - a.score ||
        b.overlap - a.overlap ||
        (a.edit.id < b.edit.id ? -1 : Number(a.edit.id > b.edit.id)) ||
        a.position - b.position,
    )
  const editOfScene = new Map<number, string>()
  const placed = new Set<string>()
  for (const { edit, position } of pairs) {
    if (editOfScene.has(position) || placed.has(edit.id)) continue
    editOfScene.set(position, edit.id)
    placed.add(edit.id)
  }
  const { galleryEdits: _, ...document } = next
  const scenes = next.scenes.map(({ galleryEditId: _, ...scene }, position) => {
    const galleryEditId = editOfScene.get(position)
    return galleryEditId ? { ...scene, galleryEditId } : scene
  })
  return { ...document, scenes, ...(edits.length > 0 && { galleryEdits: edits }) }
}

/** A day that is analysed anew has other moments, but the same images. What was chosen of them goes on with these. */
function followImages(edit: ChapterGalleryEdit): ChapterGalleryEdit {
  const present = edit.gallery.images.filter(({ attachmentId }) => !isDeleted(attachmentId))
  const images = present.map(({ attachmentId, momentId }) => {
    const momentIds = findMomentsWithImage(attachmentId)
    return { attachmentId, momentId: momentIds.includes(momentId) ? momentId : (momentIds[0] ?? momentId) }
  })
  const anchors = new Set([...images.map(({ momentId }) => momentId), ...edit.sourceMomentIds])
  return { ...edit, sourceMomentIds: [...anchors].slice(0, MAX_ANCHORS), gallery: { ...edit.gallery, images } }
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

interface AboutMoments {
  sourceMomentIds?: string[]
}

function compare(edit: AboutMoments, scene: AboutMoments): { overlap: number; score: number } {
  const anchors = new Set(edit.sourceMomentIds)
  const sources = new Set(scene.sourceMomentIds)
  const overlap = [...anchors].filter((id) => sources.has(id)).length
  return { overlap, score: overlap / Math.max(1, anchors.size + sources.size - overlap) }
}
