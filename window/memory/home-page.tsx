import { useNavigate } from '@tanstack/react-router'
import { ArrowRight } from 'lucide-react'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { useEntryByDate } from '../data/entries.ts'
import { useSettings } from '../data/settings.ts'
import { useAppStore } from '../state/app-store.ts'
import { useTimeDependentValue, useToday } from '../state/clock.ts'
import { AppLogo } from '../ui/app-logo.tsx'
import { WritingYearHeatmap } from './heatmap/writing-year-heatmap.tsx'
import { MemoryCard } from './memory-card.tsx'

/**
 * The first screen of the open journal. The space above the button for today's entry depends only on the height of the
 * window, so the button doesn't move while the content below it is loaded. The space is chosen so that the page looks
 * centred when the memory card shows a quote of two lines.
 */
export function HomePage() {
  const today = toDayKey(useToday())
  return (
    <main
      // The new key at midnight creates all components again, so that the heatmap shows the new year on 1 January.
      key={today}
      className="mx-auto grid max-w-page grid-cols-[minmax(0,1fr)] gap-10 px-8 pt-[max(1.5rem+var(--notice-room,0rem),(88vh-35.5rem)/2)] pb-16"
    >
      <div>
        <Greeting />
        <OpenTodayButton today={today} />
      </div>
      <MemoryCard />
      <WritingYearHeatmap />
    </main>
  )
}

function Greeting() {
  const greeting = useTimeDependentValue((now) => greetingForHour(now.getHours()))
  const name = useSettings().settings?.display_name?.trim()
  return (
    <header className="flex items-center gap-3.5">
      <AppLogo className="size-[34px]" />
      <h1 className="font-book text-h1 text-ink">{name ? `${greeting}, ${name}` : greeting}</h1>
    </header>
  )
}

function greetingForHour(hour: number): string {
  if (hour < 5) return 'Good night'
  if (hour < 12) return 'Good morning'
  if (hour < 18) return 'Good afternoon'
  return 'Good evening'
}

function OpenTodayButton({ today }: { today: DayKey }) {
  const navigate = useNavigate()
  const { data: entry } = useEntryByDate(today)

  const openToday = () => {
    const date = toDayKey(new Date())
    useAppStore.getState().setSelectedJournalDate(date)
    void navigate({ to: '/journal', search: { date } })
  }
  return (
    <button
      type="button"
      onClick={openToday}
      className="group mt-8 flex h-22 w-full items-center gap-3 rounded-card bg-raised px-7 shadow-float transition-shadow hover:shadow-dialog"
    >
      <i aria-hidden className="h-7 w-0.5 animate-caret rounded-full bg-pen" />
      <span className="flex-1 text-left font-book text-quote text-ink">
        {entry && !entry.is_finished ? "Continue today's entry" : 'Open journal'}
      </span>
      <ArrowRight className="size-5 text-pen transition-transform group-hover:translate-x-1" />
    </button>
  )
}
