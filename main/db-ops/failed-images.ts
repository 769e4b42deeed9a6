/**
 * Images that could not be matched with their day, if only for want of the file. In memory only: they are tried again, but
 * meanwhile no chapter waits for them.
 */
const failed = new Set<string>()

export const noteFailedImage = (id: string) => void failed.add(id)
/** Answers whether it was one. */
export const forgetFailedImage = (id: string) => failed.delete(id)

/** Their ids as JSON, for a statement. */
export const getFailedImages = () => JSON.stringify([...failed])
