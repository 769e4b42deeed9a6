/**
 * Recognises versions of days and chapters by their `updated_at`. A save from an editor names the version that it is
 * based on. But sync gives rows a new `updated_at` without changing their content, and that must not look like a change
 * by the user. So the earlier times of a version are remembered here, in memory.
 */

/** For each row id: its current `updated_at`, and the earlier ones that it had with the same content. */
const sameVersions = new Map<string, { currentTime: string; earlierTimes: Set<string> }>()

export function isSameVersion(id: string, knownTime: string, currentTime: string): boolean {
  if (knownTime === currentTime) return true
  const version = sameVersions.get(id)
  return version?.currentTime === currentTime && version.earlierTimes.has(knownTime)
}

/** Remembers that sync has changed the `updated_at` of a row, but nothing else in it. */
export function recordTimestampChange(id: string, previousTime: string, newTime: string): void {
  const version = sameVersions.get(id)
  const earlierTimes = version?.currentTime === previousTime ? version.earlierTimes : new Set<string>()
  earlierTimes.add(previousTime)
  sameVersions.set(id, { currentTime: newTime, earlierTimes })
}
