import { useNavigate } from '@tanstack/react-router'
import type { ThreadType } from '#shared/memory-vocabulary.ts'
import { pluralize } from '#shared/pluralize.ts'
import { type ThreadBrowseRow, threadDisplayName } from '../data/threads.ts'
import { cn } from '../ui/cn.ts'
import { formatRelativeDay } from './relative-day.ts'
import { threadColors } from './thread-colors.ts'

export function ThreadRow({ thread }: { thread: ThreadBrowseRow }) {
  const navigate = useNavigate()
  return (
    <button
      type="button"
      onClick={() => void navigate({ to: '/thread/$threadId', params: { threadId: thread.id } })}
      className="flex w-full items-center gap-6 rounded-control px-3 py-2.5 text-left transition-colors hover:bg-hover"
    >
      <span className="min-w-0 flex-1">
        <bdi className="line-clamp-2 font-book text-h3 text-ink wrap-anywhere">{threadDisplayName(thread)}</bdi>
        {thread.latestMentionAt && (
          <span className="text-label text-ink-faint">{formatRelativeDay(thread.latestMentionAt)}</span>
        )}
      </span>
      <ThreadActivitySparkline type={thread.type} activity={thread.activity} />
    </button>
  )
}

/** The bar of a week has its full height if the week has this many moments, or more. */
const MOMENTS_FOR_FULL_BAR = 8

interface ThreadActivitySparklineProps {
  type: ThreadType
  activity: ThreadBrowseRow['activity']
}

/** A small chart with a bar for each week of the past year. */
function ThreadActivitySparkline({ type, activity }: ThreadActivitySparklineProps) {
  const { weeklyCounts, fromDate, toDate } = activity
  const total = weeklyCounts.reduce((sum, count) => sum + count, 0)
  const label = `${total} connected ${pluralize(total, 'moment', 'moments')} in the past 52 weeks, ${fromDate} to ${toDate}. Weekly activity, oldest to newest.`
  return (
    <span role="img" aria-label={label} title={label} className="flex h-4 shrink-0 items-end gap-px">
      {weeklyCounts.map((count, week) => (
        <i
          key={week}
          className={cn('w-[3px] rounded-full', count > 0 ? threadColors[type] : 'bg-ink-ghost/40')}
          style={{ height: calculateBarHeight(count) }}
        />
      ))}
    </span>
  )
}

function calculateBarHeight(momentCount: number): number {
  if (momentCount === 0) return 2
  const fraction = Math.min(Math.sqrt(momentCount / MOMENTS_FOR_FULL_BAR), 1)
  return 4 + 12 * fraction
}
