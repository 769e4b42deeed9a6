/**
 * Ids of images whose files on this device can't be decrypted. They are only kept in memory: after a restart, an image
 * is added again when it is next opened.
 */
const damagedImageIds = new Set<string>()

export const noteDamagedImage = (id: string) => void damagedImageIds.add(id)

/** Returns the ids and clears the list. Sync then downloads these files again. */
export function takeDamagedImageIds(): string[] {
  const ids = [...damagedImageIds]
  damagedImageIds.clear()
  return ids
}
