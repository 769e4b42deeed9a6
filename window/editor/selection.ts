import type { JournalBlockNoteEditor } from './schema.ts'

export function getSelectedBlocks(editor: JournalBlockNoteEditor) {
  return editor.getSelection()?.blocks ?? [editor.getTextCursorPosition().block]
}

/** Whether the selection contains text that can be formatted. Images and dividers have none. */
export function hasTextBlockSelected(editor: JournalBlockNoteEditor): boolean {
  return getSelectedBlocks(editor).some(({ content }) => content !== undefined)
}
