/** Returns the message of an error. Returns `otherwise` if something else was thrown, or if the message is empty. */
export function errorText(error: unknown, otherwise = String(error)): string {
  return (error instanceof Error && error.message) || otherwise
}
