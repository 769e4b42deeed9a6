/**
 * Recognises versions of days and chapters by their `updated_at`. A save from an editor names the version that it is
 * based on. But sync gives rows a new `updated_at` without changing their content, and that must not look like a change
 * by the user. So the earlier times of a version are remembered here, in memory.
 */

/** For each row id: its current `updated_at`, and the earlier ones that it had with the same content. */
const timesOfCurrentVersion = new Map<string, { currentTime: string; earlierTimes: Set<string> }>()

export function isSameVersion(id: string, knownTime: string, currentTime: string): boolean {
  if (knownTime === currentTime) return true
  const times = timesOfCurrentVersion.get(id)
  return times?.currentTime === currentTime && times.earlierTimes.has(knownTime)
}

/** Remembers that sync has changed the `updated_at` of a row, but nothing else in it. */
export function recordTimestampChange(id: string, previousTime: string, newTime: string): void {
  const times = timesOfCurrentVersion.get(id)
  const isStillSameVersion = times?.currentTime === previousTime
  const earlierTimes = isStillSameVersion ? times.earlierTimes : new Set<string>()
  earlierTimes.add(previousTime)
  timesOfCurrentVersion.set(id, { currentTime: newTime, earlierTimes })
}
