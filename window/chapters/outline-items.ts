import type { ChapterDocument } from '#shared/chapter-document.ts'
import type { OutlineItem } from '../frame/page/table-of-contents-rail.tsx'

/** The ids of the sections' HTML elements. The outline scrolls to them. */
export const OPENING_ANCHOR = 'chapter-opening'
export const CONNECTIONS_ANCHOR = 'chapter-connections'
export const chapterSceneAnchorId = (sceneIndex: number) => `chapter-scene-${sceneIndex + 1}`

export function chapterOutlineItems({ title, scenes }: ChapterDocument): OutlineItem[] {
  return [
    { id: OPENING_ANCHOR, label: title },
    ...scenes.map((scene, index) => ({ id: chapterSceneAnchorId(index), label: scene.title })),
    { id: CONNECTIONS_ANCHOR, label: 'Connections' },
  ]
}
