/**
 * Returns the words of a recovery phrase in lower case. Users type or paste it with capitals, line breaks, and often
 * with the numbers that are shown next to the words.
 */
export function parseRecoveryPhrase(typed: string): string[] {
  return typed.toLowerCase().match(/\p{L}+/gu) ?? []
}
