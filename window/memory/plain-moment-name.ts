import { contentToText, walkBlocks } from '#shared/entry-document.ts'

/** Returns the name of a moment as plain text on one line. Older names are stored as editor blocks. */
export function plainMomentName(name: string | null | undefined): string {
  return blockJsonToText(name ?? '')
    .replace(/\s+/g, ' ')
    .trim()
}

/** Returns whether the text is the JSON of editor blocks, and not plain text or Markdown. */
export const isBlockJson = (text: string) => text.trimStart().startsWith('[{')

function blockJsonToText(text: string): string {
  if (!isBlockJson(text)) return text
  try {
    return [...walkBlocks(JSON.parse(text))].map(({ content }) => contentToText(content)).join(' ')
  } catch {
    return text
  }
}
