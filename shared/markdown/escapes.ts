/** A backslash with the character that it escapes. In Markdown, "\*" is a plain "*". */
const ESCAPE = /\\([!-/:-@[-`{-~])/g

/** Removes the backslashes of escaped characters, to compare or show Markdown as plain text. */
export const removeEscapes = (markdown: string) => markdown.replace(ESCAPE, '$1')

/**
 * Finds words in a Markdown text, even if they were copied without its backslashes. Returns them as they are written in
 * the Markdown, or null if it doesn't contain them.
 */
export function findInMarkdown(markdown: string, words: string): string | null {
  if (markdown.includes(words)) return words
  if (!markdown.includes('\\')) return null
  const pattern = removeEscapes(words).replace(/[!-/:-@[-`{-~]/g, '\\\\?\\$&')
  return new RegExp(pattern).exec(markdown)?.[0] ?? null
}
