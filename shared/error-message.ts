/** Returns the message of an error. Returns `fallback` if something else was thrown, or if the message is empty. */
export function getErrorMessage(error: unknown, fallback = String(error)): string {
  const message = error instanceof Error ? error.message : ''
  return message || fallback
}
