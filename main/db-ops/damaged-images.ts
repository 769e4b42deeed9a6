/** Images whose files on this device can't be opened. In memory only: whoever meets one again says so again. */
const damaged = new Set<string>()

export const noteDamagedImage = (id: string) => void damaged.add(id)

/** For sync, which fetches them anew. */
export function takeDamagedImageIds(): string[] {
  const ids = [...damaged]
  damaged.clear()
  return ids
}
