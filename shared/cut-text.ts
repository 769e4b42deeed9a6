/** The beginning of a text, at most so many UTF-16 units long. No cut leaves half an emoji. */
export function cutText(text: string, length: number): string {
  const isHalved = length > 0 && isFirstHalf(text.charCodeAt(length - 1)) && isSecondHalf(text.charCodeAt(length))
  return text.slice(0, isHalved ? length - 1 : length)
}

/** The same with a "…" where something is missing, which counts too. */
export function truncate(text: string | null | undefined, length: number): string {
  if (!text || text.length <= length) return text ?? ''
  return `${cutText(text, length - 1).trimEnd()}…`
}

const isFirstHalf = (unit: number) => unit >= 0xd800 && unit < 0xdc00
const isSecondHalf = (unit: number) => unit >= 0xdc00 && unit < 0xe000
