import { contentToText, walkBlocks } from '#shared/entry-document.ts'

/** The name of a moment on one line. Older ones were stored as blocks of the editor. */
export function plainName(name: string | null | undefined): string {
  return textOfBlocks(name ?? '')
    .replace(/\s+/g, ' ')
    .trim()
}

function textOfBlocks(text: string): string {
  if (!text.trimStart().startsWith('[{')) return text
  try {
    return [...walkBlocks(JSON.parse(text))].map(({ content }) => contentToText(content)).join(' ')
  } catch {
    return text
  }
}
