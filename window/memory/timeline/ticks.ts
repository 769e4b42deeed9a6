import { dateOfDay, dayOfMonth, formatDayTick, formatMonthTick, formatYearTick } from './days.ts'
import type { TimelineScale } from './scale.ts'

interface TimelineTick {
  x: number
  label: string
}

const SPACING = 88
/** Ticks a little out of view are drawn too, so that none pops up at the edge. */
const OVERSCAN = 100
const EDGE = 26
const DAY_STEPS = [1, 2, 7, 14]
const MONTH_STEPS = [1, 2, 3, 6, 12, 24, 60, 120, 240, 600]
/** 5 January 1970, from which weeks are counted. */
const MONDAY = 4

/** The dates along the axis, as close as they can stand without touching. */
export function timelineTicks(scale: TimelineScale, scrollLeft: number): TimelineTick[] {
  const first = scale.dayAtX(scrollLeft - OVERSCAN)
  const last = scale.dayAtX(scrollLeft + scale.viewportWidth + OVERSCAN)
  const leastDays = SPACING / scale.pixelsPerDay
  const dayStep = DAY_STEPS.find((step) => step >= leastDays)
  const ticks = dayStep ? dayTicks(first, last, dayStep) : monthTicks(first, last, leastDays)
  return ticks
    .map(({ day, label }) => ({ x: scale.xForDay(day), label }))
    .filter(({ x }) => x > EDGE && x < scale.width - EDGE)
}

interface DayTick {
  day: number
  label: string
}

function dayTicks(first: number, last: number, step: number): DayTick[] {
  const offset = step < 7 ? 0 : MONDAY
  const ticks: DayTick[] = []
  for (let day = Math.ceil((first - offset) / step) * step + offset; day <= last; day += step) {
    ticks.push({ day, label: formatDayTick(day) })
  }
  return ticks
}

function monthTicks(first: number, last: number, leastDays: number): DayTick[] {
  const step = MONTH_STEPS.find((months) => months * 30 >= leastDays) ?? 120 * Math.ceil(leastDays / 3650)
  const start = dateOfDay(Math.floor(first))
  const firstMonth = start.getUTCFullYear() * 12 + start.getUTCMonth()
  const format = step < 12 ? formatMonthTick : formatYearTick
  const ticks: DayTick[] = []
  for (let month = Math.ceil(firstMonth / step) * step; dayOfMonth(month) <= last; month += step) {
    ticks.push({ day: dayOfMonth(month), label: format(dayOfMonth(month)) })
  }
  return ticks
}
