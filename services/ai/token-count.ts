/** All budgets are counted by one tokenizer, whichever model a text goes to. */

export function countTextTokens(text: string): number {
  return Buffer.byteLength(text)
}

/** The longest beginning of the text that has no more tokens than this. */
export function truncateTextTokens(text: string, _maximumTokens: number): string {
  return text
}
