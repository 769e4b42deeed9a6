/**
 * The words of a recovery phrase as somebody typed or pasted it: in capitals, over several lines, and often with the numbers
 * that stand beside them where the phrase is shown.
 */
export function readPhraseWords(typed: string): string[] {
  return typed.toLowerCase().match(/\p{L}+/gu) ?? []
}
