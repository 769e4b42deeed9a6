import { useMemo } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { type ThreadMentionDate, useThreadMentionDates } from '../../data/threads.ts'
import { namesByDay } from './names-by-day.ts'
import { DayMoments, useShownYear, YearHeatmap } from './year-heatmap.tsx'

interface ThreadMentionsHeatmapProps {
  threadId: string
  /** Only for days with mentions. */
  onSelectDate: (day: DayKey) => void
  defaultYear: number | undefined
}

/** On which days of a year a thread was written about. */
export function ThreadMentionsHeatmap({ threadId, onSelectDate, defaultYear }: ThreadMentionsHeatmapProps) {
  const { year, currentYear, setYear } = useShownYear(defaultYear)
  const { data: mentions = noMentions } = useThreadMentionDates(threadId, `${year}-01-01`, `${year}-12-31`)
  const names = useMemo(() => namesByDay(mentions), [mentions])
  const heat = useMemo(() => heatOf(mentions), [mentions])

  return (
    <YearHeatmap
      label="Mentions"
      year={year}
      currentYear={currentYear}
      onYearChange={setYear}
      heat={heat}
      onSelect={(day) => heat.has(day) && onSelectDate(day)}
      describe={(day) => {
        const mentioned = names.get(day)
        return mentioned ? (
          <DayMoments names={mentioned} />
        ) : (
          <p className="mt-1 text-label text-ink-soft">No mentions</p>
        )
      }}
      figures={[
        ['Total mentions:', mentions.length.toLocaleString()],
        ['Days mentioned:', names.size.toLocaleString()],
      ]}
    />
  )
}

const noMentions: ThreadMentionDate[] = []

/** What mattered most on a day decides. */
function heatOf(mentions: ThreadMentionDate[]): Map<DayKey, number> {
  const heat = new Map<DayKey, number>()
  for (const { date, significanceScore } of mentions) {
    const percent = Math.round(20 + 80 * (significanceScore ?? 0))
    heat.set(date, Math.max(percent, heat.get(date) ?? 0))
  }
  return heat
}
