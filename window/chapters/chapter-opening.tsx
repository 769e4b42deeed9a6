/*
 * Renders the top of a chapter: the cover with the month and title, then the entry and word counts
 * and the summary. One key derived from the period selects both the ink style and the cover art,
 * so the two belong to the same cover. The title and summary come from the chapter document, but
 * the counts are computed from the metadata of the month's entries.
 */
import type { ChapterDocument } from '#shared/chapter-document.ts'
import { getMonthDateBounds } from '#shared/month-key.ts'
import { pluralize } from '#shared/pluralize.ts'
import { type SynthesisPeriod, synthesisPeriodJobKey } from '#shared/synthesis.ts'
import { useEntriesMetadataInRange } from '../data/entries.ts'
import { cn } from '../ui/cn.ts'
import { formatPeriodMonth } from '../ui/day-format.ts'
import { ChapterCoverArt, coverInkStyle } from './cover/cover-art.tsx'
import { LONG_TITLE_LENGTH } from './cover/cover-card.tsx'
import { OPENING_ANCHOR } from './outline-items.ts'

interface ChapterOpeningProps {
  document: ChapterDocument
  period: SynthesisPeriod
}

/**
 * A title longer than `LONG_TITLE_LENGTH` gets a smaller font and a wider line, 28 instead of 20
 * characters, so that it takes up less height on the cover.
 */
export function ChapterOpening({ document: { title, summary }, period }: ChapterOpeningProps) {
  const chapterId = synthesisPeriodJobKey(period)
  const titleId = `${OPENING_ANCHOR}-title`
  return (
    <section id={OPENING_ANCHOR} aria-labelledby={titleId}>
      <div
        style={coverInkStyle(chapterId)}
        className="relative flex min-h-[min(24rem,46vh)] flex-col justify-end rounded-sheet"
      >
        <ChapterCoverArt chapterId={chapterId} />
        <div className="cover-text relative rounded-b-sheet">
          <div className="mx-auto max-w-[60rem] px-5 pb-8 sm:px-8">
            <p className="text-lead">{formatPeriodMonth(period.key)}</p>
            <h1
              id={titleId}
              className={cn(
                'mt-1 font-book text-cover text-balance wrap-anywhere',
                title.length > LONG_TITLE_LENGTH
                  ? 'max-w-[28ch] font-[340] text-[2.5rem]/[2.875rem] tracking-tight'
                  : 'max-w-[20ch]',
              )}
            >
              {title}
            </h1>
          </div>
        </div>
      </div>
      <div className="mx-auto mt-8 max-w-[60rem] px-5 sm:px-8">
        <EntryAndWordCount period={period} />
        <p className="mt-2.5 max-w-write text-[1.1875rem]/[1.875rem] text-ink text-pretty wrap-anywhere">{summary}</p>
      </div>
    </section>
  )
}

function EntryAndWordCount({ period }: { period: SynthesisPeriod }) {
  const { fromDate, toDate } = getMonthDateBounds(period.key)
  // Until the metadata has loaded, the list is empty and the line reads 0 entries and 0 words.
  const { data: entries = [] } = useEntriesMetadataInRange(fromDate, toDate)
  // An entry without a word count adds 0 words but still counts as an entry. Entries with 120,
  // null and 80 words give 3 entries and 200 words.
  const wordCount = entries.reduce((sum, { word_count }) => sum + (word_count ?? 0), 0)
  return (
    <p className="text-label text-ink-faint">
      {entries.length.toLocaleString()} {pluralize(entries.length, 'entry', 'entries')} <span aria-hidden>·</span>{' '}
      {wordCount.toLocaleString()} words
    </p>
  )
}
