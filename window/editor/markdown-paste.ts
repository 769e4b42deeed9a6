import type { JournalKitEditor } from './schema.ts'

/**
 * Pasted text is read as Markdown, unless words would be lost with that: the editor kit drops what stands in angle brackets,
 * and of "3. May" the day, when it comes behind other words and so can't begin a list.
 */
export function canReadAsMarkdown(editor: JournalKitEditor, text: string): boolean {
  if (/<[a-z/!?]/i.test(text)) return false
  const { content } = editor.getTextCursorPosition().block
  const isBehindWords = Array.isArray(content) && content.length > 0
  return !(isBehindWords && /^\s*\d+[.)]\s/.test(text))
}
