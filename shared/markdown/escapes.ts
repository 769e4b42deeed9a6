/** In Markdown a backslash before a sign says that the sign is only itself. */
const ESCAPE = /\\([!-/:-@[-`{-~])/g

/** For comparing texts, and for whoever reads them as they are: the backslashes are no part of the words. */
export const removeEscapes = (markdown: string) => markdown.replace(ESCAPE, '$1')

/**
 * Where words stand in a text, as they are written there: whoever copied them may have left out its backslashes. Null when they
 * don't.
 */
export function findInMarkdown(markdown: string, words: string): string | null {
  if (markdown.includes(words)) return words
  if (!markdown.includes('\\')) return null
  const written = removeEscapes(words).replace(/[!-/:-@[-`{-~]/g, '\\\\?\\$&')
  return new RegExp(written).exec(markdown)?.[0] ?? null
}
