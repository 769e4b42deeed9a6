import { format, getDayOfYear } from 'date-fns'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { memo, type PointerEvent, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { type DayKey, parseDayKey } from '#shared/day-key.ts'
import { useSettings } from '../../data/settings.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { HoverCard, HoverCardContent } from '../../ui/hover-card.tsx'
import type { DayMoment } from './moments-by-day.ts'
import { calculateYearGrid, FIRST_YEAR, type YearGrid } from './year-grid.ts'

const OPEN_DELAY_MS = 80
const CLOSE_DELAY_MS = 60

interface YearHeatmapProps {
  /** The name of the section for screen readers. */
  label: string
  year: number
  /** The last year that can be shown. */
  currentYear: number
  onYearChange: (year: number) => void
  /** The colour intensity of each day, in percent. Days that are missing have a neutral colour. */
  intensityByDay: ReadonlyMap<DayKey, number>
  /** Returns what the card of a day shows below the date. The card opens when the pointer is over the day. */
  renderDayDetails: (day: DayKey) => ReactNode
  onSelect: (day: DayKey) => void
  statistics: [label: string, value: string][]
}

export function YearHeatmap({
  label,
  year,
  currentYear,
  onYearChange,
  intensityByDay,
  renderDayDetails,
  onSelect,
  statistics,
}: YearHeatmapProps) {
  const { settings } = useSettings()
  const weekStartsOn = settings?.first_day_of_week === 'monday' ? 1 : 0
  const grid = useMemo(() => calculateYearGrid(year, weekStartsOn), [year, weekStartsOn])
  const { cardSquare, openCard, keepCardOpen, closeCard } = useDayCard()

  const handlePointerOver = ({ target }: PointerEvent) => {
    if (target instanceof SVGRectElement) openCard(target)
    else closeCard()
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
      <div ref={year === currentYear ? scrollToToday : undefined} className="overflow-x-auto overflow-y-hidden">
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: keyboard users choose days in the calendar. */}
        <svg
          role="img"
          aria-label={`${label} ${year}`}
          viewBox={`0 0 ${grid.width} ${grid.height}`}
          className="block w-full min-w-160"
          onPointerOver={handlePointerOver}
          onPointerLeave={closeCard}
          onClick={({ target }) => {
            if (target instanceof SVGRectElement && target.dataset.day) onSelect(target.dataset.day)
          }}
        >
          <DaySquares grid={grid} intensityByDay={intensityByDay} />
        </svg>
      </div>
      <HoverCard open={cardSquare !== undefined} onOpenChange={(open) => open || closeCard()}>
        <HoverCardContent
          side="top"
          sideOffset={8}
          anchor={cardSquare}
          className="w-64 px-4 py-3"
          onPointerEnter={keepCardOpen}
          onPointerLeave={closeCard}
        >
          {cardSquare?.dataset.day && (
            <DayCard day={cardSquare.dataset.day}>{renderDayDetails(cardSquare.dataset.day)}</DayCard>
          )}
        </HoverCardContent>
      </HoverCard>
      <dl
        className={cn(
          'mt-3 flex flex-wrap gap-x-8 gap-y-1 text-label',
          statistics.length > 2 && 'justify-between max-sm:grid max-sm:grid-cols-2',
        )}
      >
        {statistics.map(([name, value]) => (
          <div key={name} className="flex items-baseline gap-1.5">
            <dt className="text-ink-faint">{name}</dt>
            <dd className="font-medium text-ink tabular-nums">{value}</dd>
          </div>
        ))}
      </dl>
    </section>
  )
}

/** Scrolls the heatmap to today. In a narrow window, the heatmap is wider than the page. */
function scrollToToday(heatmap: HTMLElement | null): void {
  if (!heatmap) return
  const todayX = heatmap.scrollWidth * (getDayOfYear(new Date()) / 365)
  heatmap.scrollLeft = todayX - heatmap.clientWidth / 2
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

/**
 * The squares of all days. They are memoized, so that they aren't rendered again whenever the pointer moves to another
 * day.
 */
const DaySquares = memo(function DaySquares({
  grid,
  intensityByDay,
}: {
  grid: YearGrid
  intensityByDay: ReadonlyMap<DayKey, number>
}) {
  return (
    <>
      {grid.days.map(({ day, x, y }) => {
        const percent = intensityByDay.get(day)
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

export function DayMomentList({ moments }: { moments: DayMoment[] }) {
  return (
    <ul className="-mr-2 mt-1 grid max-h-60 gap-1 overflow-y-auto pr-2 font-book text-[0.9375rem] text-ink leading-5">
      {moments.map(({ id, title }) => (
        <li key={id} className="line-clamp-2 wrap-anywhere">
          {title}
        </li>
      ))}
    </ul>
  )
}

/**
 * Tracks for which day of the heatmap the card with details is open. The card stays open while the pointer is over the
 * day's square or over the card.
 */
function useDayCard() {
  const [cardSquare, setCardSquare] = useState<SVGRectElement>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  const changeCardAfter = (delay: number, square: SVGRectElement | undefined) => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setCardSquare(square), delay)
  }
  return {
    cardSquare,
    openCard: (square: SVGRectElement) => changeCardAfter(OPEN_DELAY_MS, square),
    keepCardOpen: () => clearTimeout(timer.current),
    closeCard: () => changeCardAfter(CLOSE_DELAY_MS, undefined),
  }
}

/**
 * Stores which year a heatmap shows. The first year is `defaultYear` if that year can be shown, and otherwise the
 * current year. If `defaultYear` changes later, the heatmap switches to it.
 */
export function useShownYear(defaultYear?: number) {
  const [currentYear] = useState(() => new Date().getFullYear())
  const canShowDefaultYear = defaultYear !== undefined && defaultYear >= FIRST_YEAR && defaultYear <= currentYear
  const startYear = canShowDefaultYear ? defaultYear : undefined
  const [year, setYear] = useState(startYear ?? currentYear)
  const [previousStartYear, setPreviousStartYear] = useState(startYear)
  const hasStartYearChanged = startYear !== undefined && startYear !== previousStartYear
  if (hasStartYearChanged) {
    setPreviousStartYear(startYear)
    setYear(startYear)
  }
  return { currentYear, year, setYear }
}
