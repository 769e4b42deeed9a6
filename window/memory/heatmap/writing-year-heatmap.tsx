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
import { type DayNames, groupMomentsByDay } from './moments-by-day.ts'
import { countWritingStreak, formatShareOfWrittenDays } from './writing-statistics.ts'
import { DayMoments, useShownYear, YearHeatmap } from './year-heatmap.tsx'

/** A heatmap of the entries of a year, with statistics. Clicking a day opens it in a peek dialog. */
export function WritingYearHeatmap() {
  const today = useToday()
  const { year, currentYear, setYear } = useShownYear()
  const [from, to] = [`${year}-01-01`, `${year}-12-31`]
  const { data: entries = noEntries } = useEntriesMetadataInRange(from, to)
  const { data: moments = [] } = useMomentDatesInRange(from, to)
  const { data: statuses = [] } = useEntryAnalysisStatuses(entries.map(({ id }) => id))
  const { data: recentEntries = noEntries } = useEntriesMetadataInRange(toDayKey(subDays(today, 365)), toDayKey(today))

  const entryByDay = useMemo(() => new Map(entries.map((entry) => [entry.entry_date, entry])), [entries])
  const intensityByDay = useMemo(() => calculateIntensityByDay(entries), [entries])
  const momentsByDay = useMemo(() => groupMomentsByDay(moments), [moments])
  const analysisByEntryId = new Map(statuses.map(({ entry_id, status }) => [entry_id, status]))
  const streak = useMemo(
    () => countWritingStreak(new Set(recentEntries.map(({ entry_date }) => entry_date)), today),
    [recentEntries, today],
  )
  const totalWordCount = entries.reduce((sum, entry) => sum + getWordCount(entry), 0)
  const { openEntryPeek } = useDetailPeekNavigation()

  const openDay = (day: DayKey) => {
    useAppStore.getState().setSelectedJournalDate(day)
    openEntryPeek(day)
  }
  return (
    <YearHeatmap
      label="Writing year"
      year={year}
      currentYear={currentYear}
      onYearChange={setYear}
      intensityByDay={intensityByDay}
      onSelect={openDay}
      renderDayDetails={(day) => {
        const entry = entryByDay.get(day)
        return (
          <DaySummary entry={entry} analysis={analysisByEntryId.get(entry?.id ?? '')} moments={momentsByDay.get(day)} />
        )
      }}
      statistics={[
        ['Current streak:', `${streak} ${pluralize(streak, 'day', 'days')}`],
        ['Total entries:', entries.length.toLocaleString()],
        ['Avg words:', Math.round(totalWordCount / (entries.length || 1)).toLocaleString()],
        ['Days journaled:', formatShareOfWrittenDays(entries.length, year, today)],
      ]}
    />
  )
}

const noEntries: EntryMetadata[] = []
const getWordCount = ({ word_count }: EntryMetadata) => word_count ?? 0

/**
 * Returns the colour intensity of each day in percent. The longest entry of the year has 100 %, and an entry without
 * words has 22 %, so that it is still visible.
 */
function calculateIntensityByDay(entries: EntryMetadata[]): Map<DayKey, number> {
  const highestWordCount = Math.max(1, ...entries.map(getWordCount))
  return new Map(
    entries.map((entry) => [entry.entry_date, Math.round(22 + (getWordCount(entry) / highestWordCount) * 78)]),
  )
}

interface DaySummaryProps {
  entry: EntryMetadata | undefined
  analysis: EntryAnalysisStatusRow['status'] | undefined
  moments: DayNames | undefined
}

function DaySummary({ entry, analysis, moments }: DaySummaryProps) {
  if (!entry) return <SummaryText>No writing saved for this day.</SummaryText>
  return (
    <>
      <SummaryText>{wordsWrittenLabel(getWordCount(entry))}</SummaryText>
      {entry.is_finished && analysis === 'done' && moments ? (
        <DayMoments names={moments} />
      ) : (
        <SummaryText>{explainMissingMoments(entry, analysis)}</SummaryText>
      )}
    </>
  )
}

function explainMissingMoments({ is_finished }: EntryMetadata, analysis: DaySummaryProps['analysis']): string {
  if (!is_finished) return 'Draft entry.'
  if (analysis === 'failed') return 'Analysis failed.'
  return analysis === 'done' ? 'No moments surfaced from this entry.' : 'Moments are still being prepared.'
}

const SummaryText = ({ children }: { children: ReactNode }) => (
  <p className="mt-1 text-label text-ink-soft">{children}</p>
)

function wordsWrittenLabel(words: number): string {
  return words > 0 ? `${words.toLocaleString()} ${pluralize(words, 'word', 'words')} written` : 'No words yet'
}
