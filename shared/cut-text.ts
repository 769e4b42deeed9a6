/** Pieces of a text by their length in UTF-16 units. No cut leaves half an emoji. */
export function sliceText(text: string, start: number, end: number): string {
  return text.slice(wholeBefore(text, start), wholeBefore(text, end))
}

export const cutText = (text: string, length: number) => sliceText(text, 0, length)

/** The beginning of a text, with a "…" where something is missing, which counts too. */
export function truncate(text: string | null | undefined, length: number): string {
  if (!text || text.length <= length) return text ?? ''
  return `${cutText(text, length - 1).trimEnd()}…`
}

function wholeBefore(text: string, at: number): number {
  const isFirstHalf = at > 0 && (text.charCodeAt(at - 1) & 0xfc00) === 0xd800
  const isSecondHalf = (text.charCodeAt(at) & 0xfc00) === 0xdc00
  return isFirstHalf && isSecondHalf ? at - 1 : at
}
