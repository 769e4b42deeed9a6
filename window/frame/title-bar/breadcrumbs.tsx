import { Link, useLocation, useNavigate, useParams, useSearch } from '@tanstack/react-router'
import { format } from 'date-fns'
import { ChevronDown } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { parseDayKey, toDayKey } from '#shared/day-key.ts'
import { chatDisplayName, useChat } from '../../data/chats.ts'
import { useMomentById } from '../../data/moments.ts'
import { useSettings } from '../../data/settings.ts'
import { threadDisplayName, useThreadDetail } from '../../data/threads.ts'
import {
  Breadcrumb,
  BreadcrumbItem,
  BreadcrumbLink,
  BreadcrumbList,
  BreadcrumbSeparator,
} from '../../ui/breadcrumb.tsx'
import { formatMonthKeyLong } from '../../ui/day-format.ts'
import { JournalDateHeading } from '../page/journal-date-heading.tsx'
import { noDragStyle } from './window-drag.ts'

/**
 * Shows the path to the current page, such as "Threads / Ana". Overview pages, such as the list of threads, have none.
 */
export const TitleBarBreadcrumbs = memo(function TitleBarBreadcrumbs() {
  const pathname = useLocation({ select: (location) => location.pathname })
  if (pathname === '/journal') return <JournalDateBreadcrumb />
  if (pathname === '/reflect') return <ChatBreadcrumb />
  if (pathname.startsWith('/moment/')) return <MomentBreadcrumb />
  if (pathname.startsWith('/thread/')) return <ThreadBreadcrumb />
  if (pathname === '/synthesis') return <ChapterBreadcrumb />
  return null
})

function JournalDateBreadcrumb() {
  const date = useSearch({ strict: false, select: (search) => search.date })
  const navigate = useNavigate()
  const { settings } = useSettings()
  const day = parseDayKey(date) ?? new Date()

  return (
    <Trail>
      <BreadcrumbItem className="shrink-0">
        <BreadcrumbLink asChild>
          <Link to="/timeline" style={noDragStyle}>
            Journal
          </Link>
        </BreadcrumbLink>
      </BreadcrumbItem>
      <BreadcrumbSeparator />
      <BreadcrumbItem>
        <JournalDateHeading
          selectedDate={day}
          weekStartsOn={settings?.first_day_of_week === 'monday' ? 1 : 0}
          onDateSelect={(chosen) => void navigate({ to: '/journal', search: { date: toDayKey(chosen) } })}
          trigger={
            <button
              type="button"
              aria-label="Choose journal entry date"
              style={noDragStyle}
              className="group flex max-w-full items-center gap-1 rounded-mark -outline-offset-2 transition-colors hover:text-ink"
            >
              <span className="truncate">{format(day, 'EEEE, MMMM d, yyyy')}</span>
              <ChevronDown className="size-3.5 text-ink-faint transition-transform group-data-popup-open:rotate-180" />
            </button>
          }
        />
      </BreadcrumbItem>
    </Trail>
  )
}

function MomentBreadcrumb() {
  const { data: moment } = useMomentById(useParams({ strict: false, select: (params) => params.momentId }))
  return (
    moment && (
      <Trail>
        <BreadcrumbItem aria-current="page">{moment.name?.trim() || 'Untitled moment'}</BreadcrumbItem>
      </Trail>
    )
  )
}

function ThreadBreadcrumb() {
  const { data: thread } = useThreadDetail(useParams({ strict: false, select: (params) => params.threadId }))
  return (
    <Trail>
      <BreadcrumbItem className="shrink-0">
        <BreadcrumbLink asChild>
          <Link to="/threads" style={noDragStyle}>
            Threads
          </Link>
        </BreadcrumbLink>
      </BreadcrumbItem>
      {thread && (
        <>
          <BreadcrumbSeparator />
          <BreadcrumbItem aria-current="page">{threadDisplayName(thread)}</BreadcrumbItem>
        </>
      )}
    </Trail>
  )
}

function ChapterBreadcrumb() {
  const period = useSearch({ strict: false, select: (search) => search.period })
  return (
    period && (
      <Trail>
        <BreadcrumbItem className="shrink-0">
          <BreadcrumbLink asChild>
            <Link to="/synthesis" search={({ filter, q }) => ({ filter, q })} style={noDragStyle}>
              Chapters
            </Link>
          </BreadcrumbLink>
        </BreadcrumbItem>
        <BreadcrumbSeparator />
        <BreadcrumbItem aria-current="page">{formatMonthKeyLong(period)}</BreadcrumbItem>
      </Trail>
    )
  )
}

function ChatBreadcrumb() {
  const id = useSearch({ strict: false, select: (search) => search.id })
  const { data: chat } = useChat(id)
  return (
    id && (
      <Trail>
        <BreadcrumbItem className="shrink-0">
          <BreadcrumbLink asChild>
            <Link to="/reflect" search={{}} style={noDragStyle}>
              Chat
            </Link>
          </BreadcrumbLink>
        </BreadcrumbItem>
        <BreadcrumbSeparator />
        <BreadcrumbItem aria-current="page">{chatDisplayName(chat ?? { name: null })}</BreadcrumbItem>
      </Trail>
    )
  )
}

function Trail({ children }: { children: ReactNode }) {
  return (
    <Breadcrumb className="min-w-0">
      <BreadcrumbList>{children}</BreadcrumbList>
    </Breadcrumb>
  )
}
