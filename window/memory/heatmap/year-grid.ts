import { eachDayOfInterval, endOfWeek, startOfWeek } from 'date-fns'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { dayFormat } from '../../ui/day-format.ts'

export const FIRST_YEAR = 2010

const CELL = 11
const STEP = CELL + 3
const MARGIN = 3
const LABEL_BAND = 18

export type WeekStart = 0 | 1

export interface YearGrid {
  width: number
  height: number
  cellSize: number
  days: { day: DayKey; x: number; y: number }[]
  months: { label: string; x: number; y: number }[]
}

const monthName = dayFormat({ month: 'short' })

/** A column for each week; days of the neighbouring years are left out. */
export function layOutYear(year: number, weekStartsOn: WeekStart): YearGrid {
  const start = startOfWeek(new Date(year, 0, 1), { weekStartsOn })
  const end = endOfWeek(new Date(year, 11, 31), { weekStartsOn })
  const grid: YearGrid = {
    width: 0,
    height: 2 * MARGIN + 7 * STEP - 3 + LABEL_BAND,
    cellSize: CELL,
    days: [],
    months: [],
  }
  let labelled = -1
  for (const [index, date] of eachDayOfInterval({ start, end }).entries()) {
    const x = MARGIN + Math.floor(index / 7) * STEP
    if (date.getFullYear() !== year) continue
    // The first day of the year in its column decides whose name stands under it.
    const isFirstOfColumn = index % 7 === 0 || grid.days.length === 0
    if (isFirstOfColumn && date.getMonth() !== labelled) {
      labelled = date.getMonth()
      grid.months.push({ label: monthName(toDayKey(date)), x, y: grid.height - 4 })
    }
    grid.days.push({ day: toDayKey(date), x, y: MARGIN + (index % 7) * STEP })
    grid.width = x + CELL + MARGIN
  }
  return grid
}
