const CHECK_INTERVAL_MS = 30_000

/**
 * Keeps the main process in the time zone of the system, also when the user travels. The browser notices a new time
 * zone by itself, but Node.js reads it again only when the variable `TZ` is changed or deleted. Without this, the main
 * process and the page could have different dates for today. If the user has set `TZ`, that time zone stays.
 */
export function followSystemTimeZone(): void {
  if (process.env.TZ) return
  setInterval(() => delete process.env.TZ, CHECK_INTERVAL_MS).unref()
}
