/**
 * Whoever changes a day or a chapter says which version he has seen, by its `updated_at`. Sync gives a row another time
 * without changing anything in it, and that must not look like a change. Kept in memory, like the pages that ask.
 */

/** By row: its present time, and the earlier ones that stand for the same version. */
const sameVersions = new Map<string, { present: string; earlier: Set<string> }>()

export function isSameVersion(id: string, seen: string, present: string): boolean {
  const known = sameVersions.get(id)
  return seen === present || (known?.present === present && known.earlier.has(seen))
}

/** A step of sync: the row now carries another time and is otherwise as before. */
export function recordTimestampChange(id: string, before: string, now: string): void {
  const known = sameVersions.get(id)
  const earlier = known?.present === before ? known.earlier : new Set<string>()
  sameVersions.set(id, { present: now, earlier: earlier.add(before) })
}
