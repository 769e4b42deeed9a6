/** Functions for reading complete responses of the AI service. */

import { markAsCausedByText } from './errors.ts'

/**
 * Runs code that reads a response, and marks its errors as caused by the text that was sent. The AI service did
 * respond, so requests with other texts may succeed.
 */
export function markErrorsAsCausedByText<Result>(read: () => Result): Result {
  try {
    return read()
  } catch (error) {
    throw markAsCausedByText(error)
  }
}

/**
 * Parses JSON from the AI service. The error of `JSON.parse` would quote the text, and so write parts of the journal
 * into the log.
 */
export function parseResponseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new SyntaxError('The AI answer is not valid JSON')
  }
}
