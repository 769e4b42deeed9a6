/*
 * Turns whatever was thrown into a text for the user: connection trouble is recognised by words in
 * an Error's message, and everything else gets the general text.
 */
import { NO_CONNECTION_MESSAGE } from '#shared/no-connection.ts'

export const PROMPT_NOT_SAVED_MESSAGE = "We couldn't save your message. Please try again."
export const NO_REPLY_MESSAGE = "Orvale couldn't respond just now. Please try again."

export function toChatErrorMessage(error: unknown): string {
  const reason = error instanceof Error ? error.message : ''
  const isConnectionError = /failed to fetch|network|offline|connection|timeout|timed out/i.test(reason)
  return isConnectionError ? NO_CONNECTION_MESSAGE : NO_REPLY_MESSAGE
}
