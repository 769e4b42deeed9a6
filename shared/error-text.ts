/** What went wrong, in words. What was thrown may not be an error, or may say nothing. */
export function errorText(error: unknown, otherwise = String(error)): string {
  return (error instanceof Error && error.message) || otherwise
}
