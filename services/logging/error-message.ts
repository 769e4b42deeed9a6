/** An error can be its own reason. */
const MOST_REASONS = 5

/** What an error says, and what it was thrown for: "The backend can't be reached: fetch failed: ECONNREFUSED". */
export function errorMessage(error: unknown): string {
  const messages: string[] = []
  for (let reason = error; reason instanceof Error && messages.length < MOST_REASONS; reason = reason.cause) {
    const message = withoutQuotedInput(String(reason.message)) || codeOf(reason) || reason.name
    // Some repeat the reason in their own words.
    if (!messages.some((earlier) => earlier.includes(message))) messages.push(message)
  }
  return messages.length > 0 ? messages.join(': ') : String(error)
}

const codeOf = (error: NodeJS.ErrnoException) => error.code

/** The JSON parser's messages quote what it was reading, which may be a journal or a key. */
export function withoutQuotedInput(text: string): string {
  return text.includes(' is not valid JSON') ? 'Invalid JSON' : text
}

/** The line of our own that was running, or the first one at all. The message stands before the stack, and may look like it. */
export function errorPlace(error: unknown): string | undefined {
  if (!(error instanceof Error) || !error.stack) return undefined
  const start = error.stack.indexOf(error.message)
  const lines = error.stack.slice(start < 0 ? 0 : start + error.message.length).split('\n')
  const frames = lines.map((line) => line.trim()).filter((line) => line.startsWith('at '))
  return frames.find((frame) => !frame.includes('node:') && !frame.includes('node_modules')) ?? frames[0]
}
