import { NO_CONNECTION_MESSAGE } from '#shared/no-connection.ts'

/** What went wrong in a reflection, in words for whoever talks in it. */
export const NOT_SAVED = "We couldn't save your message. Please try again."
export const NO_ANSWER = "Orvale couldn't respond just now. Please try again."

export function toChatErrorMessage(error: unknown): string {
  const message = error instanceof Error ? error.message : ''
  return /failed to fetch|network|offline|connection|timeout|timed out/i.test(message)
    ? NO_CONNECTION_MESSAGE
    : NO_ANSWER
}
