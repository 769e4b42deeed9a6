import type { JournalKitEditor } from './schema.ts'

/**
 * Pasted text is read as Markdown, unless words would be lost with that: the editor kit drops what stands in angle brackets
 * or on the line that opens a piece of code, and of "3. May" the day, when it can't begin a list: behind other words, and in
 * a table.
 */
export function canReadAsMarkdown(editor: JournalKitEditor, text: string): boolean {
  if (/<[a-z/!?]/i.test(text) || /^\s*(```|~~~).*[ \t]\S/m.test(text)) return false
  const { type, content } = editor.getTextCursorPosition().block
  if (type === 'table') return false
  const isBehindWords = Array.isArray(content) && content.length > 0
  return !(isBehindWords && /^\s*\d+[.)]\s/.test(text))
}

const IMAGE = /!\[([^\]\n]*)\]\(([^)\s]+)[^)\n]*\)/g

/** No entry may hold an image from the web. What the text calls it stays, as a link. Answers whether there was one. */
export function pasteImagesAsLinks(editor: JournalKitEditor, text: string): boolean {
  const linked = text.replace(IMAGE, (_image, name: string, address: string) => `[${name || address}](${address})`)
  if (linked !== text) editor.pasteMarkdown(linked)
  return linked !== text
}
