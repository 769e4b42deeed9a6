import { firstDayOfMonth, formatDayTick, formatMonthTick, formatYearTick, monthIndexOf } from './day-index.ts'
import type { TimelineScale } from './scale.ts'

interface TimelineTick {
  x: number
  label: string
}

const MIN_TICK_DISTANCE = 88
/** Ticks are also drawn this many pixels outside of the view, so that none appears suddenly at the edge. */
const OVERSCAN = 100
/** Ticks that are closer than this to an end of the canvas are left out, because their labels would be cut off. */
const EDGE_MARGIN = 26
const DAY_STEPS = [1, 2, 7, 14]
const MONTH_STEPS = [1, 2, 3, 6, 12, 24, 60, 120, 240, 600]
/** 5 January 1970, as the number of days since 1 January 1970. It was a Monday, and weeks are counted from it. */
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
  const firstTick = roundUpToMultiple(first - offset, step) + offset
  const ticks: DayTick[] = []
  for (let day = firstTick; day <= last; day += step) ticks.push({ day, label: formatDayTick(day) })
  return ticks
}

function createMonthTicks(first: number, last: number, minDays: number): DayTick[] {
  const step = chooseMonthStep(minDays)
  const format = step < 12 ? formatMonthTick : formatYearTick
  const firstMonth = monthIndexOf(Math.floor(first))
  const ticks: DayTick[] = []
  for (let month = roundUpToMultiple(firstMonth, step); firstDayOfMonth(month) <= last; month += step) {
    const day = firstDayOfMonth(month)
    ticks.push({ day, label: format(day) })
  }
  return ticks
}

/** Returns the number of months between two ticks, so that the ticks are at least `minDays` days apart. */
function chooseMonthStep(minDays: number): number {
  const step = MONTH_STEPS.find((months) => months * 30 >= minDays)
  const decades = Math.ceil(minDays / 3650)
  return step ?? decades * 120
}

const roundUpToMultiple = (value: number, step: number) => Math.ceil(value / step) * step
