const CHECK_INTERVAL_MS = 30_000

/**
 * A traveller's browser moves to the new time zone by itself. Node.js stays in the one that it was started in, with another
 * "today" than the window's, until its variable for it is touched. A zone that was set there on purpose stays.
 */
export function followTimeZone(): void {
  if (process.env.TZ) return
  setInterval(() => delete process.env.TZ, CHECK_INTERVAL_MS).unref()
}
