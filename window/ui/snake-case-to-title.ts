/** Turns a stored name such as "SOME_VALUE" into a title such as "Some Value". */
export function snakeCaseToTitle(text: string | null | undefined): string | null {
  if (!text) return null
  return text
    .toLowerCase()
    .split('_')
    .map((part) => part.charAt(0).toUpperCase() + part.slice(1))
    .join(' ')
}
