/** Limits how many causes are followed, because an error can be its own cause. */
const MAX_CAUSES = 5

/** Returns the messages of an error and its causes: "The backend can't be reached: fetch failed: ECONNREFUSED". */
export function errorMessage(error: unknown): string {
  const messages: string[] = []
  for (let cause = error; cause instanceof Error && messages.length < MAX_CAUSES; cause = cause.cause) {
    const message = redactJsonErrors(String(cause.message)) || (cause as NodeJS.ErrnoException).code || cause.name
    // Some errors repeat the message of their cause.
    if (!messages.some((earlier) => earlier.includes(message))) messages.push(message)
  }
  return messages.length > 0 ? messages.join(': ') : String(error)
}

/** Replaces the messages of the JSON parser. They quote the text that was parsed, which may be a journal or a key. */
export function redactJsonErrors(text: string): string {
  return text.includes(' is not valid JSON') ? 'Invalid JSON' : text
}

/**
 * Returns the first line of the stack trace that belongs to our own code, or the first line of the trace if none does.
 * An error's `stack` begins with the error's message. The message is skipped, because it could contain lines that look
 * like a stack trace.
 */
export function findErrorLocation(error: unknown): string | undefined {
  if (!(error instanceof Error) || !error.stack) return undefined
  const messageStart = error.stack.indexOf(error.message)
  const traceStart = messageStart < 0 ? 0 : messageStart + error.message.length
  const lines = error.stack.slice(traceStart).split('\n')
  const frames = lines.map((line) => line.trim()).filter((line) => line.startsWith('at '))
  return frames.find(isOwnCode) ?? frames[0]
}

const isOwnCode = (frame: string) => !frame.includes('node:') && !frame.includes('node_modules')
