/** A calendar day of the user, "YYYY-MM-DD". */
export type DayKey = string

/** A calendar month of the user, "YYYY-MM". */
export type MonthKey = string

/** The form only: month and day are not checked against the calendar. */
export const DAY_KEY_PATTERN = /^\d{4}-\d{2}-\d{2}$/

/** The day that it is here at that time. */
export function toDayKey(time: Date): DayKey {
  const [year, month, day] = [time.getFullYear(), time.getMonth() + 1, time.getDate()]
  return `${String(year).padStart(4, '0')}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`
}

/** The day's noon here, which no change of the clocks moves to another day. Nothing when there is no such day. */
export function parseDayKey(value: string | undefined): Date | undefined {
  const noon = DAY_KEY_PATTERN.test(value ?? '') ? new Date(`${value}T12:00:00`) : undefined
  return noon && !Number.isNaN(noon.getTime()) && toDayKey(noon) === value ? noon : undefined
}
