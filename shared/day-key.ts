/** A calendar day in the user's time zone, such as "2026-02-28". */
export type DayKey = string

/** A calendar month in the user's time zone, such as "2026-02". */
export type MonthKey = string

/** Checks only the format: "2026-02-31" matches, although there is no such day. */
export const DAY_KEY_PATTERN = /^\d{4}-\d{2}-\d{2}$/

/** Returns the calendar day of a time in the user's time zone. */
export function toDayKey(time: Date): DayKey {
  const year = String(time.getFullYear()).padStart(4, '0')
  const month = String(time.getMonth() + 1).padStart(2, '0')
  const day = String(time.getDate()).padStart(2, '0')
  return `${year}-${month}-${day}`
}

/**
 * Returns noon of a day in the user's time zone, or undefined if there is no such day. Unlike midnight, noon exists on
 * every day, even when the clocks change.
 */
export function parseDayKey(value: string | undefined): Date | undefined {
  if (!value || !DAY_KEY_PATTERN.test(value)) return undefined
  const noon = new Date(`${value}T12:00:00`)
  const dayExists = !Number.isNaN(noon.getTime()) && toDayKey(noon) === value
  return dayExists ? noon : undefined
}
