import type { ChapterDocument } from '#shared/chapter-document.ts'

/**
 * A rewritten chapter keeps the galleries that the user chose. Each goes to the scene that tells most of its moments; one
 * that fits none stays in the chapter by itself.
 */
export function preserveChapterGalleryEdits(next: ChapterDocument, previous: ChapterDocument | null): ChapterDocument {
  const edits = previous?.galleryEdits ?? []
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

interface AboutMoments {
  sourceMomentIds?: string[]
}

function compare(edit: AboutMoments, scene: AboutMoments): { overlap: number; score: number } {
  const anchors = new Set(edit.sourceMomentIds)
  const sources = new Set(scene.sourceMomentIds)
  const overlap = [...anchors].filter((id) => sources.has(id)).length
  return { overlap, score: overlap / Math.max(1, anchors.size + sources.size - overlap) }
}
