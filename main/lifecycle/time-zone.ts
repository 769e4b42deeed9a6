const CHECK_INTERVAL_MS = 30_000

/**
 * Keeps the main process in the time zone of the system, also when the user travels. The browser notices a new time
 * zone by itself. Without this, the main process and the page could have different dates for today. If the user has set
 * the variable `TZ`, that time zone stays.
 */
export function followSystemTimeZone(): void {
  const isTimeZoneFixed = Boolean(process.env.TZ)
  if (!isTimeZoneFixed) setInterval(rereadSystemTimeZone, CHECK_INTERVAL_MS).unref()
}

/** Node.js reads the system's time zone again when the variable `TZ` is deleted, even if it wasn't set. */
function rereadSystemTimeZone(): void {
  delete process.env.TZ
}
