import { eachDayOfInterval, endOfWeek, startOfWeek } from 'date-fns'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { createDayFormatter } from '../../ui/day-format.ts'

export const FIRST_YEAR = 2010

const CELL_SIZE = 11
const CELL_GAP = 3
const CELL_DISTANCE = CELL_SIZE + CELL_GAP
const MARGIN = 3
const LABEL_HEIGHT = 18

export type WeekStart = 0 | 1

export interface YearGrid {
  width: number
  height: number
  cellSize: number
  days: { day: DayKey; x: number; y: number }[]
  months: { label: string; x: number; y: number }[]
}

const monthName = createDayFormatter({ month: 'short' })

/**
 * Calculates the positions of the days in a year's heatmap. Each week is a column. Days of neighbouring years are left
 * out.
 */
export function calculateYearGrid(year: number, weekStartsOn: WeekStart): YearGrid {
  const start = startOfWeek(new Date(year, 0, 1), { weekStartsOn })
  const end = endOfWeek(new Date(year, 11, 31), { weekStartsOn })
  const grid: YearGrid = {
    width: 0,
    height: 2 * MARGIN + 7 * CELL_DISTANCE - CELL_GAP + LABEL_HEIGHT,
    cellSize: CELL_SIZE,
    days: [],
    months: [],
  }
  let labelledMonth = -1
  for (const [index, date] of eachDayOfInterval({ start, end }).entries()) {
    if (date.getFullYear() !== year) continue
    const column = Math.floor(index / 7)
    const row = index % 7
    const x = MARGIN + column * CELL_DISTANCE
    // The name of a month is placed below the first column that begins with a day of this month.
    const isFirstOfColumn = row === 0 || grid.days.length === 0
    if (isFirstOfColumn && date.getMonth() !== labelledMonth) {
      labelledMonth = date.getMonth()
      grid.months.push({ label: monthName(toDayKey(date)), x, y: grid.height - 4 })
    }
    grid.days.push({ day: toDayKey(date), x, y: MARGIN + row * CELL_DISTANCE })
    grid.width = x + CELL_SIZE + MARGIN
  }
  return grid
}
