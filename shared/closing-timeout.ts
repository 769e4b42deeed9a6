/** For so long the program waits, before it closes or locks the journal, until the page has saved what was being written. */
export const CLOSING_TIMEOUT_MS = 5000
