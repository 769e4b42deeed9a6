import type { JournalKitEditor } from './schema.ts'

/**
 * Pasted text is read as Markdown, unless words would be lost with that: the editor kit drops what stands in angle brackets,
 * and of "3. May" the day, when it can't begin a list: behind other words, and in a table.
 */
export function canReadAsMarkdown(editor: JournalKitEditor, text: string): boolean {
  if (/<[a-z/!?]/i.test(text)) return false
  const { type, content } = editor.getTextCursorPosition().block
  if (type === 'table') return false
  const isBehindWords = Array.isArray(content) && content.length > 0
  return !(isBehindWords && /^\s*\d+[.)]\s/.test(text))
}
