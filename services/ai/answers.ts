/** What reading a complete answer shares, whichever kind of request it is for. */

import { markUnusableAnswer } from './errors.ts'

/** Whatever fails here concerns this one answer, and not the service. */
export function readAnswer<Result>(read: () => Result): Result {
  try {
    return read()
  } catch (error) {
    throw markUnusableAnswer(error)
  }
}

/** The parser's own messages quote what they read, which would bring the journal into the log. */
export function parseAnswer(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new SyntaxError('The AI answer is not valid JSON')
  }
}
