import { useMemo } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { type ThreadMentionDate, useThreadMentionDates } from '../../data/threads.ts'
import { groupMomentsByDay } from './moments-by-day.ts'
import { DayMomentList, useShownYear, YearHeatmap } from './year-heatmap.tsx'

interface ThreadMentionsHeatmapProps {
  threadId: string
  /** Called when the user clicks a day on which the thread was mentioned. */
  onSelectDate: (day: DayKey) => void
  defaultYear: number | undefined
}

export function ThreadMentionsHeatmap({ threadId, onSelectDate, defaultYear }: ThreadMentionsHeatmapProps) {
  const { year, currentYear, setYear } = useShownYear(defaultYear)
  const { data: mentions = noMentions } = useThreadMentionDates(threadId, `${year}-01-01`, `${year}-12-31`)
  const momentsByDay = useMemo(() => groupMomentsByDay(mentions), [mentions])
  const intensityByDay = useMemo(() => calculateIntensityByDay(mentions), [mentions])

  return (
    <YearHeatmap
      label="Mentions"
      year={year}
      currentYear={currentYear}
      onYearChange={setYear}
      intensityByDay={intensityByDay}
      onSelect={(day) => {
        if (intensityByDay.has(day)) onSelectDate(day)
      }}
      renderDayDetails={(day) => {
        const moments = momentsByDay.get(day)
        if (!moments) return <p className="mt-1 text-label text-ink-soft">No mentions</p>
        return <DayMomentList moments={moments} />
      }}
      statistics={[
        ['Total mentions:', mentions.length.toLocaleString()],
        ['Days mentioned:', momentsByDay.size.toLocaleString()],
      ]}
    />
  )
}

const noMentions: ThreadMentionDate[] = []

/** Returns the colour intensity of each day in percent. It depends on the most significant mention of the day. */
function calculateIntensityByDay(mentions: ThreadMentionDate[]): Map<DayKey, number> {
  const intensityByDay = new Map<DayKey, number>()
  for (const { date, significanceScore } of mentions) {
    const percent = Math.round(20 + 80 * (significanceScore ?? 0))
    intensityByDay.set(date, Math.max(percent, intensityByDay.get(date) ?? 0))
  }
  return intensityByDay
}
