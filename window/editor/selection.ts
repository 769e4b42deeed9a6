import type { JournalKitEditor } from './schema.ts'

/** The selected blocks, or the one with the cursor. */
export function blocksAtSelection(editor: JournalKitEditor) {
  return editor.getSelection()?.blocks ?? [editor.getTextCursorPosition().block]
}

/** An image or a divider holds no text to format. */
export function hasTextSelected(editor: JournalKitEditor): boolean {
  return blocksAtSelection(editor).some(({ content }) => content !== undefined)
}
