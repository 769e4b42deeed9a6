/**
 * Finds out whether a day or a chapter has changed since an editor loaded it. Versions are compared by their
 * `updated_at`. But sync can change `updated_at` without changing the content, so the earlier times of the current
 * version are remembered here, in memory.
 */

/**
 * Sync can change the `updated_at` of a row without changing its content. For each row id, this map contains the
 * current `updated_at`, and the earlier ones since the content last changed.
 */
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
