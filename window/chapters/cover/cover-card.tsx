/*
 * Shows a chapter in the library as one large button: a cover with the title on it, and the period
 * and the kind of the chapter below. The id of the chapter determines both the artwork and the
 * dark colour behind the title, so both must get the same id to match. A click hands the period,
 * not the id, to the parent, which decides how to open the chapter.
 */
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { cn } from '../../ui/cn.ts'
import { chapterKindLabels, type LibraryChapter } from '../library-chapters.ts'
import { ChapterCoverArt, coverInkStyle } from './cover-art.tsx'

/** Titles with more characters than this are shown in a smaller font. */
export const LONG_TITLE_LENGTH = 65

interface ChapterCoverCardProps {
  chapter: LibraryChapter
  onOpen: (period: SynthesisPeriod) => void
}

/**
 * The `aria-label` replaces the visible text for screen readers, so they don't hear the kind.
 */
export function ChapterCoverCard({ chapter, onOpen }: ChapterCoverCardProps) {
  const { id, title, periodLabel, period, kind } = chapter
  return (
    <button
      type="button"
      data-chapter-cover
      aria-label={`Open ${periodLabel}: ${title}`}
      onClick={() => onOpen(period)}
      className="group rounded-card text-left outline-offset-4"
    >
      <span
        style={coverInkStyle(id)}
        className="relative flex aspect-[4/5] flex-col justify-end rounded-card transition-shadow group-hover:shadow-dialog"
      >
        <ChapterCoverArt chapterId={id} />
        <span className="cover-text relative rounded-b-card px-4 pb-4">
          <bdi
            title={title}
            className={cn(
              'line-clamp-6 text-balance font-book wrap-anywhere',
              title.length > LONG_TITLE_LENGTH ? 'text-lead' : 'text-h3',
            )}
          >
            {title}
          </bdi>
        </span>
      </span>
      <span className="mt-2.5 block text-ui font-medium text-ink">{periodLabel}</span>
      <span className="block text-label text-ink-faint">{chapterKindLabels[kind]}</span>
    </button>
  )
}
