import { formatDayIndex } from './day-index.ts'
import type { TimelineItem } from './items.ts'

interface TimelineMomentListProps {
  items: TimelineItem[]
  onMoment: (id: string) => void
}

export function TimelineMomentList({ items, onMoment }: TimelineMomentListProps) {
  return (
    <ul className="max-h-72 overflow-y-auto">
      {items.map(({ id, title, day }) => (
        <li key={id}>
          <button
            type="button"
            onClick={() => onMoment(id)}
            className="w-full rounded-control px-2.5 py-1.5 text-left -outline-offset-2 transition-colors hover:bg-hover"
          >
            <bdi className="block font-book text-[0.9375rem] text-ink leading-5 wrap-anywhere">{title}</bdi>
            {day !== null && <span className="text-ink-faint text-note">{formatDayIndex(day)}</span>}
          </button>
        </li>
      ))}
    </ul>
  )
}
