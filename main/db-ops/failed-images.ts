/**
 * Ids of images that couldn't be matched with a moment, for example because their file is missing. Matching is tried
 * again later, but chapters don't wait for these images. The ids are only kept in memory.
 */
const failedImageIds = new Set<string>()

export const noteFailedImage = (id: string) => void failedImageIds.add(id)
/** Call this when an image has been matched with its moment. Returns whether this had failed before. */
export const forgetFailedImage = (id: string) => failedImageIds.delete(id)

/** Returns a JSON array, which SQL queries read with `json_each`. */
export const getFailedImageIdsAsJson = () => JSON.stringify([...failedImageIds])
