/** Milliseconds that the program waits for the page to save its changes, before it closes or locks the journal. */
export const SAVE_TIMEOUT_MS = 5000
