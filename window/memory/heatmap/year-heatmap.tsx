import { format, getDayOfYear } from 'date-fns'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { memo, type PointerEvent, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { type DayKey, parseDayKey } from '#shared/day-key.ts'
import { useSettings } from '../../data/settings.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { HoverCard, HoverCardContent } from '../../ui/hover-card.tsx'
import { FIRST_YEAR, layOutYear, type YearGrid } from './year-grid.ts'

const OPEN_DELAY_MS = 80
const CLOSE_DELAY_MS = 60

interface YearHeatmapProps {
  /** Read out for the section. */
  label: string
  year: number
  /** The last one that can be shown. */
  currentYear: number
  onYearChange: (year: number) => void
  /** How strongly a day is coloured, in percent; days that are missing stay plain. */
  heat: ReadonlyMap<DayKey, number>
  /** What the day's card says under the date. */
  describe: (day: DayKey) => ReactNode
  onSelect: (day: DayKey) => void
  /** Label and value of what stands under the year. */
  figures: [label: string, value: string][]
}

/** The days of a year, a square each. */
export function YearHeatmap({
  label,
  year,
  currentYear,
  onYearChange,
  heat,
  describe,
  onSelect,
  figures,
}: YearHeatmapProps) {
  const { settings } = useSettings()
  const weekStartsOn = settings?.first_day_of_week === 'monday' ? 1 : 0
  const grid = useMemo(() => layOutYear(year, weekStartsOn), [year, weekStartsOn])
  const { pointed, point, keep, leave } = usePointedDay()

  const pointAt = ({ target }: PointerEvent) => {
    if (target instanceof SVGRectElement) point(target)
    else leave()
  }
  return (
    <section aria-label={label}>
      <div className="-ml-2 mb-2.5 flex items-center gap-0.5">
        <YearButton label="Previous year" disabled={year <= FIRST_YEAR} onClick={() => onYearChange(year - 1)}>
          <ChevronLeft />
        </YearButton>
        <span className="px-1 font-book text-h3 text-ink tabular-nums">{year}</span>
        <YearButton label="Next year" disabled={year >= currentYear} onClick={() => onYearChange(year + 1)}>
          <ChevronRight />
        </YearButton>
      </div>
      <div ref={year === currentYear ? showToday : undefined} className="overflow-x-auto overflow-y-hidden">
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: by keyboard, days are chosen in the calendar. */}
        <svg
          role="img"
          aria-label={`${label} ${year}`}
          viewBox={`0 0 ${grid.width} ${grid.height}`}
          className="block w-full min-w-160"
          onPointerOver={pointAt}
          onPointerLeave={leave}
          onClick={({ target }) => {
            if (target instanceof SVGRectElement && target.dataset.day) onSelect(target.dataset.day)
          }}
        >
          <Squares grid={grid} heat={heat} />
        </svg>
      </div>
      <HoverCard open={pointed !== undefined} onOpenChange={(open) => open || leave()}>
        <HoverCardContent
          side="top"
          sideOffset={8}
          anchor={pointed}
          className="w-64 px-4 py-3"
          onPointerEnter={keep}
          onPointerLeave={leave}
        >
          {pointed?.dataset.day && <DayCard day={pointed.dataset.day}>{describe(pointed.dataset.day)}</DayCard>}
        </HoverCardContent>
      </HoverCard>
      <dl
        className={cn(
          'mt-3 flex flex-wrap gap-x-8 gap-y-1 text-label',
          figures.length > 2 && 'justify-between max-sm:grid max-sm:grid-cols-2',
        )}
      >
        {figures.map(([name, value]) => (
          <div key={name} className="flex items-baseline gap-1.5">
            <dt className="text-ink-faint">{name}</dt>
            <dd className="font-medium text-ink tabular-nums">{value}</dd>
          </div>
        ))}
      </dl>
    </section>
  )
}

/** In a narrow window the year is wider than the page. */
function showToday(view: HTMLElement | null): void {
  if (view) view.scrollLeft = view.scrollWidth * (getDayOfYear(new Date()) / 365) - view.clientWidth / 2
}

interface YearButtonProps {
  label: string
  disabled: boolean
  onClick: () => void
  children: ReactNode
}

function YearButton({ label, ...props }: YearButtonProps) {
  return <Button variant="ghost" size="icon-sm" aria-label={label} title={label} {...props} />
}

/** The many squares are drawn again only when they change, not for each that is pointed at. */
const Squares = memo(function Squares({ grid, heat }: { grid: YearGrid; heat: ReadonlyMap<DayKey, number> }) {
  return (
    <>
      {grid.days.map(({ day, x, y }) => {
        const percent = heat.get(day)
        return (
          <rect
            key={day}
            data-day={day}
            x={x}
            y={y}
            width={grid.cellSize}
            height={grid.cellSize}
            rx="2.5"
            className={cn(
              'hover:stroke-[1.5px] hover:stroke-ink',
              percent === undefined ? 'fill-heat-none' : 'stroke-[0.5px] stroke-heat/35',
            )}
            style={percent === undefined ? undefined : { fill: heatColor(percent) }}
          />
        )
      })}
      <g className="pointer-events-none fill-ink-faint" style={{ font: '10px var(--font-ui)' }}>
        {grid.months.map(({ label, x, y }) => (
          <text key={x} x={x} y={y}>
            {label}
          </text>
        ))}
      </g>
    </>
  )
})

const heatColor = (percent: number) => `color-mix(in oklab, var(--color-heat) ${percent}%, transparent)`

function DayCard({ day, children }: { day: DayKey; children: ReactNode }) {
  return (
    <>
      <p className="text-note text-ink-faint">{format(parseDayKey(day) ?? 0, 'EEEE, MMMM d, yyyy')}</p>
      {children}
    </>
  )
}

/** The names of a day's moments. */
export function DayMoments({ names }: { names: { id: string; title: string }[] }) {
  return (
    <ul className="-mr-2 mt-1 grid max-h-60 gap-1 overflow-y-auto pr-2 font-book text-[0.9375rem] text-ink leading-5">
      {names.map(({ id, title }) => (
        <li key={id} className="line-clamp-2 wrap-anywhere">
          {title}
        </li>
      ))}
    </ul>
  )
}

/** The square that the pointer rests on, also while it is over that square's card. */
function usePointedDay() {
  const [pointed, setPointed] = useState<SVGRectElement>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  const after = (delay: number, square: SVGRectElement | undefined) => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setPointed(square), delay)
  }
  return {
    pointed,
    point: (square: SVGRectElement) => after(OPEN_DELAY_MS, square),
    keep: () => clearTimeout(timer.current),
    leave: () => after(CLOSE_DELAY_MS, undefined),
  }
}

/** Begins with the current year, unless another is given that can be shown; and follows that one. */
export function useShownYear(defaultYear?: number) {
  const [currentYear] = useState(() => new Date().getFullYear())
  const wanted =
    defaultYear !== undefined && defaultYear >= FIRST_YEAR && defaultYear <= currentYear ? defaultYear : undefined
  const [state, setState] = useState({ year: wanted ?? currentYear, wanted })
  if (wanted !== undefined && wanted !== state.wanted) setState({ year: wanted, wanted })
  return { currentYear, year: state.year, setYear: (year: number) => setState({ year, wanted }) }
}
