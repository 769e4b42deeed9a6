import { subDays } from 'date-fns'
import { type ReactNode, useMemo } from 'react'
import type { EntryAnalysisStatusRow } from '#shared/analysis.ts'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import type { EntryMetadata } from '#shared/entries.ts'
import { pluralize } from '#shared/pluralize.ts'
import { useEntryAnalysisStatuses } from '../../data/analysis.ts'
import { useEntriesMetadataInRange } from '../../data/entries.ts'
import { useMomentDatesInRange } from '../../data/moments.ts'
import { useDetailPeekNavigation } from '../../frame/peek/peek-navigation.tsx'
import { useAppStore } from '../../state/app-store.ts'
import { useToday } from '../../state/clock.ts'
import { type DayNames, namesByDay } from './names-by-day.ts'
import { countStreak, shareOfDays } from './writing-statistics.ts'
import { DayMoments, useShownYear, YearHeatmap } from './year-heatmap.tsx'

/** A year of writing. A day opens in a peek. */
export function WritingYearHeatmap() {
  const today = useToday()
  const { year, currentYear, setYear } = useShownYear()
  const [from, to] = [`${year}-01-01`, `${year}-12-31`]
  const { data: entries = noEntries } = useEntriesMetadataInRange(from, to)
  const { data: moments = [] } = useMomentDatesInRange(from, to)
  const { data: statuses = [] } = useEntryAnalysisStatuses(entries.map(({ id }) => id))
  const { data: recent = noEntries } = useEntriesMetadataInRange(toDayKey(subDays(today, 365)), toDayKey(today))

  const byDay = useMemo(() => new Map(entries.map((entry) => [entry.entry_date, entry])), [entries])
  const heat = useMemo(() => heatOf(entries), [entries])
  const names = useMemo(() => namesByDay(moments), [moments])
  const statusOf = new Map(statuses.map(({ entry_id, status }) => [entry_id, status]))
  const streak = useMemo(() => countStreak(new Set(recent.map(({ entry_date }) => entry_date)), today), [recent, today])
  const words = entries.reduce((sum, entry) => sum + wordsOf(entry), 0)
  const { openEntryPeek } = useDetailPeekNavigation()

  const open = (day: DayKey) => {
    useAppStore.getState().setSelectedJournalDate(day)
    openEntryPeek(day)
  }
  return (
    <YearHeatmap
      label="Writing year"
      year={year}
      currentYear={currentYear}
      onYearChange={setYear}
      heat={heat}
      onSelect={open}
      describe={(day) => {
        const entry = byDay.get(day)
        return <WrittenDay entry={entry} analysis={statusOf.get(entry?.id ?? '')} names={names.get(day)} />
      }}
      figures={[
        ['Current streak:', `${streak} ${pluralize(streak, 'day', 'days')}`],
        ['Total entries:', entries.length.toLocaleString()],
        ['Avg words:', Math.round(words / (entries.length || 1)).toLocaleString()],
        ['Days journaled:', shareOfDays(entries.length, year, today)],
      ]}
    />
  )
}

const noEntries: EntryMetadata[] = []
const wordsOf = ({ word_count }: EntryMetadata) => word_count ?? 0

/** The longest day is the strongest; one without words still shows that it was begun. */
function heatOf(entries: EntryMetadata[]): Map<DayKey, number> {
  const most = Math.max(1, ...entries.map(wordsOf))
  return new Map(entries.map((entry) => [entry.entry_date, Math.round(22 + (wordsOf(entry) / most) * 78)]))
}

interface WrittenDayProps {
  entry: EntryMetadata | undefined
  analysis: EntryAnalysisStatusRow['status'] | undefined
  names: DayNames | undefined
}

function WrittenDay({ entry, analysis, names }: WrittenDayProps) {
  if (!entry) return <Note>No writing saved for this day.</Note>
  return (
    <>
      <Note>{wordsWrittenLabel(wordsOf(entry))}</Note>
      {entry.is_finished && analysis === 'done' && names ? (
        <DayMoments names={names} />
      ) : (
        <Note>{whyWithoutMoments(entry, analysis)}</Note>
      )}
    </>
  )
}

function whyWithoutMoments({ is_finished }: EntryMetadata, analysis: WrittenDayProps['analysis']): string {
  if (!is_finished) return 'Draft entry.'
  if (analysis === 'failed') return 'Analysis failed.'
  return analysis === 'done' ? 'No moments surfaced from this entry.' : 'Moments are still being prepared.'
}

const Note = ({ children }: { children: ReactNode }) => <p className="mt-1 text-label text-ink-soft">{children}</p>

function wordsWrittenLabel(words: number): string {
  return words > 0 ? `${words.toLocaleString()} ${pluralize(words, 'word', 'words')} written` : 'No words yet'
}
