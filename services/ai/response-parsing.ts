/** Functions for reading a response of the AI service when all of it has arrived. */

import { markAsCausedByText } from './errors.ts'

/**
 * Runs code that reads a response of the AI service. If the code fails, the error is marked as caused by the text that
 * was sent: the service did respond, so requests with other texts may succeed.
 */
export function markErrorsAsCausedByText<Result>(read: () => Result): Result {
  try {
    return read()
  } catch (error) {
    throw markAsCausedByText(error)
  }
}

/**
 * Parses JSON from the AI service. Throws an error with a fixed message, because the message of `JSON.parse` would
 * quote the text, and parts of the journal would get into the log.
 */
export function parseResponseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new SyntaxError('The AI answer is not valid JSON')
  }
}
