/** Like `text.slice(start, end)`, but never cuts an emoji in half. */
export function sliceText(text: string, start: number, end: number): string {
  return text.slice(findCharacterStart(text, start), findCharacterStart(text, end))
}

export const cutText = (text: string, length: number) => sliceText(text, 0, length)

/** Shortens a text to at most `length` characters. A shortened text ends with "…". */
export function truncate(text: string | null | undefined, length: number): string {
  if (!text || text.length <= length) return text ?? ''
  return `${cutText(text, length - 1).trimEnd()}…`
}

/** An emoji consists of two UTF-16 code units. If `at` is between them, returns the position before the emoji. */
function findCharacterStart(text: string, at: number): number {
  const isInsideEmoji = (text.codePointAt(at - 1) ?? 0) > 0xffff
  return isInsideEmoji ? at - 1 : at
}
