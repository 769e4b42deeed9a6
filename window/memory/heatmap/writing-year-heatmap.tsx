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
import { type DayMoment, groupMomentsByDay } from './moments-by-day.ts'
import { countWritingStreak, formatShareOfWrittenDays } from './writing-statistics.ts'
import { DayMomentList, useShownYear, YearHeatmap } from './year-heatmap.tsx'

/** A heatmap of the entries of a year, with statistics. Clicking a day opens its entry in a dialog over the page. */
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

/** The colour intensity of an entry without words, in percent. The longest entry of the year has 100 percent. */
const MIN_INTENSITY = 22

function calculateIntensityByDay(entries: EntryMetadata[]): Map<DayKey, number> {
  const highestWordCount = Math.max(1, ...entries.map(getWordCount))
  const intensityByDay = new Map<DayKey, number>()
  for (const entry of entries) {
    const relativeLength = getWordCount(entry) / highestWordCount
    intensityByDay.set(entry.entry_date, Math.round(MIN_INTENSITY + relativeLength * (100 - MIN_INTENSITY)))
  }
  return intensityByDay
}

interface DaySummaryProps {
  entry: EntryMetadata | undefined
  analysis: EntryAnalysisStatusRow['status'] | undefined
  moments: DayMoment[] | undefined
}

function DaySummary({ entry, analysis, moments }: DaySummaryProps) {
  if (!entry) return <SummaryText>No writing saved for this day.</SummaryText>
  const isAnalysed = entry.is_finished && analysis === 'done'
  return (
    <>
      <SummaryText>{wordsWrittenLabel(getWordCount(entry))}</SummaryText>
      {isAnalysed && moments ? (
        <DayMomentList moments={moments} />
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

function SummaryText({ children }: { children: ReactNode }) {
  return <p className="mt-1 text-label text-ink-soft">{children}</p>
}

function wordsWrittenLabel(words: number): string {
  return words > 0 ? `${words.toLocaleString()} ${pluralize(words, 'word', 'words')} written` : 'No words yet'
}
