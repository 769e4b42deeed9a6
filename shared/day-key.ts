/** A calendar day of the user, "YYYY-MM-DD". */
export type DayKey = string

/** A calendar month of the user, "YYYY-MM". */
export type MonthKey = string

/** The form only: month and day are not checked against the calendar. */
export const DAY_KEY_PATTERN = /^\d{4}-\d{2}-\d{2}$/
