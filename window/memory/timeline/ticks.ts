import { dayIndexToDate, firstDayOfMonth, formatDayTick, formatMonthTick, formatYearTick } from './day-index.ts'
import type { TimelineScale } from './scale.ts'

interface TimelineTick {
  x: number
  label: string
}

const MIN_TICK_DISTANCE = 88
/** Ticks are also drawn this many pixels outside of the view, so that none appears suddenly at the edge. */
const OVERSCAN = 100
const EDGE_MARGIN = 26
const DAY_STEPS = [1, 2, 7, 14]
const MONTH_STEPS = [1, 2, 3, 6, 12, 24, 60, 120, 240, 600]
/** Day 4 is 5 January 1970, a Monday. Weeks are counted from it. */
const FIRST_MONDAY = 4

/** Returns the dates to show along the axis. They are as close together as possible without touching. */
export function timelineTicks(scale: TimelineScale, scrollLeft: number): TimelineTick[] {
  const first = scale.dayAtX(scrollLeft - OVERSCAN)
  const last = scale.dayAtX(scrollLeft + scale.viewportWidth + OVERSCAN)
  const minDays = MIN_TICK_DISTANCE / scale.pixelsPerDay
  const dayStep = DAY_STEPS.find((step) => step >= minDays)
  const ticks = dayStep ? createDayTicks(first, last, dayStep) : createMonthTicks(first, last, minDays)
  return ticks
    .map(({ day, label }) => ({ x: scale.xForDay(day), label }))
    .filter(({ x }) => x > EDGE_MARGIN && x < scale.width - EDGE_MARGIN)
}

interface DayTick {
  day: number
  label: string
}

function createDayTicks(first: number, last: number, step: number): DayTick[] {
  const offset = step < 7 ? 0 : FIRST_MONDAY
  const ticks: DayTick[] = []
  for (let day = Math.ceil((first - offset) / step) * step + offset; day <= last; day += step) {
    ticks.push({ day, label: formatDayTick(day) })
  }
  return ticks
}

function createMonthTicks(first: number, last: number, minDays: number): DayTick[] {
  const step = MONTH_STEPS.find((months) => months * 30 >= minDays) ?? 120 * Math.ceil(minDays / 3650)
  const start = dayIndexToDate(Math.floor(first))
  const firstMonth = start.getUTCFullYear() * 12 + start.getUTCMonth()
  const format = step < 12 ? formatMonthTick : formatYearTick
  const ticks: DayTick[] = []
  for (let month = Math.ceil(firstMonth / step) * step; firstDayOfMonth(month) <= last; month += step) {
    ticks.push({ day: firstDayOfMonth(month), label: format(firstDayOfMonth(month)) })
  }
  return ticks
}
