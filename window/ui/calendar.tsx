import { ChevronDown, ChevronLeft, ChevronRight } from 'lucide-react'
import { type ComponentProps, useEffect, useRef } from 'react'
import { type DayButtonProps, DayPicker, type NavProps, useDayPicker, type WeekNumberProps } from 'react-day-picker'
import { type ButtonVariant, buttonVariants } from './button.tsx'
import { cn } from './cn.ts'

const cellClassName = 'size-[34px] p-0'

type CalendarProps = ComponentProps<typeof DayPicker> & { buttonVariant?: ButtonVariant }

export function Calendar({
  showOutsideDays = true,
  captionLayout = 'label',
  buttonVariant = 'ghost',
  className,
  classNames,
  formatters,
  components,
  ...props
}: CalendarProps) {
  const monthButtonClassName = buttonVariants({ variant: buttonVariant, size: 'icon', className: cellClassName })
  return (
    <DayPicker
      data-slot="calendar"
      showOutsideDays={showOutsideDays}
      captionLayout={captionLayout}
      className={cn('w-max', className)}
      classNames={{
        months: 'relative flex flex-wrap gap-4',
        nav: 'pointer-events-none absolute inset-x-0 top-0 z-10 flex justify-between *:pointer-events-auto',
        button_previous: monthButtonClassName,
        button_next: monthButtonClassName,
        month_caption: 'flex h-[34px] items-center justify-center px-9 font-book text-lead text-ink',
        dropdowns: 'flex items-center gap-1.5',
        dropdown_root:
          'relative rounded-control px-1.5 hover:bg-hover has-focus-visible:outline-2 has-focus-visible:outline-focus',
        dropdown: 'absolute inset-0 w-full bg-raised opacity-0',
        caption_label: 'flex items-center gap-1',
        chevron: 'size-3.5 text-ink-faint',
        month_grid: 'mt-2 border-collapse',
        weekday: 'h-7 p-0 text-note font-normal text-ink-faint',
        week_number: cn(cellClassName, 'text-center text-note font-normal text-ink-faint tabular-nums'),
        day: cellClassName,
        hidden: 'invisible',
        ...classNames,
      }}
      formatters={{
        formatMonthDropdown: (month) =>
          month.toLocaleString(props.locale?.code, { month: 'short', calendar: 'gregory' }),
        ...formatters,
      }}
      components={{
        Nav: CalendarNav,
        DayButton: CalendarDayButton,
        Chevron: ({ className }) => <ChevronDown className={className} />,
        WeekNumber: CalendarWeekNumber,
        ...components,
      }}
      {...props}
    />
  )
}

export function CalendarNav({ previousMonth, nextMonth, onPreviousClick, onNextClick, ...props }: NavProps) {
  const { classNames, labels } = useDayPicker()
  return (
    <nav {...props}>
      <button
        type="button"
        className={classNames.button_previous}
        disabled={!previousMonth}
        aria-label={labels.labelPrevious(previousMonth)}
        onClick={onPreviousClick}
      >
        <ChevronLeft />
      </button>
      <button
        type="button"
        className={classNames.button_next}
        disabled={!nextMonth}
        aria-label={labels.labelNext(nextMonth)}
        onClick={onNextClick}
      >
        <ChevronRight />
      </button>
    </nav>
  )
}

export function CalendarDayButton({ day, modifiers, className, ...props }: DayButtonProps) {
  const { dayPickerProps } = useDayPicker()
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (modifiers.focused) button.current?.focus()
  }, [modifiers.focused])

  const { selected, range_start, range_middle, range_end, today, outside } = modifiers
  return (
    <button
      ref={button}
      type="button"
      data-slot="calendar-day"
      data-day={day.date.toLocaleDateString(dayPickerProps.locale?.code)}
      data-selected-single={(selected && !range_start && !range_middle && !range_end) || undefined}
      data-range-start={range_start || undefined}
      data-range-middle={range_middle || undefined}
      data-range-end={range_end || undefined}
      className={cn(
        buttonVariants({ variant: 'ghost', size: 'icon' }),
        cellClassName,
        'relative text-label font-normal text-ink tabular-nums',
        outside && 'text-ink-faint',
        today && 'font-semibold text-link',
        'data-range-middle:rounded-none data-range-middle:bg-pen-wash',
        'data-range-start:rounded-r-none data-range-start:bg-pen data-range-start:text-on-pen data-range-end:rounded-l-none data-range-end:bg-pen data-range-end:text-on-pen',
        'not-forced-colors:data-selected-single:bg-pen data-selected-single:font-semibold data-selected-single:text-on-pen data-selected-single:hover:bg-pen-hover',
        className,
      )}
      {...props}
    />
  )
}

function CalendarWeekNumber({ week: _week, ...props }: WeekNumberProps) {
  return <th {...props} />
}
