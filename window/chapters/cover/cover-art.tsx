import type { CSSProperties } from 'react'
import { Grainient } from '../../ui/grainient/grainient.tsx'
import { chapterCover } from './cover.ts'

/**
 * Returns a style that sets `--cover-ink`, the dark colour behind the text on a cover. The CSS class `cover-text` uses
 * this variable.
 */
export function coverInkStyle(chapterId: string): CSSProperties {
  return { '--cover-ink': chapterCover(chapterId).palette.ink } as CSSProperties
}

/**
 * The coloured background of a chapter's title, in the library and on the chapter's page. It fills its parent element.
 */
export function ChapterCoverArt({ chapterId }: { chapterId: string }) {
  const { palette, gradient } = chapterCover(chapterId)
  const { base, accent, light, ink } = palette
  return (
    <span
      aria-hidden
      className="absolute inset-0 overflow-hidden rounded-[inherit] after:absolute after:inset-0 after:rounded-[inherit] after:border after:border-white/12"
      style={{ background: `linear-gradient(${gradient.blendAngle}deg, ${base}, ${accent}, ${light}) ${base}` }}
    >
      <Grainient still {...gradient} className="absolute inset-0" />
      <span
        className="absolute inset-0"
        style={{ background: `linear-gradient(to bottom, transparent 25%, ${ink}40 55%, ${ink}e6 100%)` }}
      />
    </span>
  )
}
