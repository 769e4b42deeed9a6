/** In Markdown, each of these characters can be escaped with a backslash: "\*" is a plain "*". */
const PUNCTUATION = /[!-/:-@[-`{-~]/g
const ESCAPED_CHARACTER = new RegExp(String.raw`\\(${PUNCTUATION.source})`, 'g')

/** Removes the backslashes of escaped characters, to compare or show Markdown as plain text. */
export const removeMarkdownEscapes = (markdown: string) => markdown.replace(ESCAPED_CHARACTER, '$1')

/**
 * Finds words in a Markdown text, even if the words were copied without the backslashes. Returns the words as they are
 * written in the Markdown, or null if they don't occur there.
 */
export function findTextInMarkdown(markdown: string, words: string): string | null {
  if (markdown.includes(words)) return words
  if (!markdown.includes('\\')) return null
  const optionalBackslash = String.raw`\\?`
  const patternWithOptionalEscapes = removeMarkdownEscapes(words).replace(PUNCTUATION, (character) => {
    const literalCharacter = `\\${character}`
    return optionalBackslash + literalCharacter
  })
  return new RegExp(patternWithOptionalEscapes).exec(markdown)?.[0] ?? null
}
