import { addMonths, endOfMonth, format, isSameMonth, startOfMonth } from 'date-fns'
import { ChevronDown } from 'lucide-react'
import { type ReactElement, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { useEntriesMetadataInRange } from '../../data/entries.ts'
import { Calendar } from '../../ui/calendar.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx'

interface JournalDateHeadingProps {
  /** Defaults to today. */
  selectedDate?: Date
  onDateSelect: (date: Date) => void
  weekStartsOn: 0 | 1
  /** The button that opens the calendar. Defaults to a large heading with the selected date. */
  trigger?: ReactElement
}

export function JournalDateHeading({ selectedDate, onDateSelect, weekStartsOn, trigger }: JournalDateHeadingProps) {
  const [isOpen, setOpen] = useState(false)
  const selected = selectedDate ?? new Date()
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>{trigger ?? <HeadingButton day={selected} />}</PopoverTrigger>
      <PopoverContent aria-label="Choose a day" className="w-auto p-3">
        {/* The `key` resets the calendar when another day is selected, so that it shows the month of that day. */}
        <EntryCalendar
          key={toDayKey(selected)}
          selected={selected}
          weekStartsOn={weekStartsOn}
          onSelect={(day) => {
            onDateSelect(day)
            setOpen(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

interface EntryCalendarProps {
  selected: Date
  onSelect: (day: Date) => void
  weekStartsOn: 0 | 1
}

/** A calendar with a dot below each day that has an entry. */
function EntryCalendar({ selected, onSelect, weekStartsOn }: EntryCalendarProps) {
  const [month, setMonth] = useState(() => startOfMonth(selected))
  // Also load the next four months. Their dots are then visible at once when the user goes to the next month.
  const lastDay = endOfMonth(addMonths(month, 4))
  const { data: entries = [] } = useEntriesMetadataInRange(toDayKey(month), toDayKey(lastDay), {
    preservePreviousData: true,
  })
  const daysWithEntry = new Set(entries.map((entry) => entry.entry_date))
  const hasDot = (day: Date) => isSameMonth(day, month) && daysWithEntry.has(toDayKey(day))

  return (
    <Calendar
      mode="single"
      autoFocus
      selected={selected}
      onSelect={(day) => day && onSelect(day)}
      month={month}
      onMonthChange={setMonth}
      weekStartsOn={weekStartsOn}
      modifiers={{ written: hasDot }}
      modifiersClassNames={{
        written:
          'relative after:pointer-events-none after:absolute after:bottom-1 after:left-1/2 after:size-1 after:-translate-x-1/2 after:rounded-full after:bg-ink-faint after:forced-color-adjust-none not-forced-colors:has-[[data-selected-single]]:after:bg-on-pen',
      }}
    />
  )
}

function HeadingButton({ day, ...props }: { day: Date }) {
  return (
    <button
      type="button"
      className="group flex items-center gap-2 rounded-control font-book text-h1 text-ink"
      {...props}
    >
      {format(day, 'EEEE, MMMM d, yyyy')}
      <ChevronDown className="size-5 text-ink-faint transition-transform group-data-popup-open:rotate-180" />
    </button>
  )
}
