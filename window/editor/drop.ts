import { TextSelection } from '@tiptap/pm/state'
import type { DragEvent } from 'react'
import { pasteImages } from './images/paste-images.ts'
import { UNSUPPORTED_IMAGE_MESSAGE } from './images/upload.ts'
import { pasteHtmlOrText } from './paste-text.ts'
import type { JournalBlockNoteEditor } from './schema.ts'

interface DropOptions {
  editable: boolean
  showProblem: (text: string) => void
}

/**
 * Handles text and files that are dropped on the editor as if they were pasted there. An empty image block handles its
 * own drops.
 */
export function handleDrop(
  editor: JournalBlockNoteEditor,
  event: DragEvent,
  { editable, showProblem }: DropOptions,
): void {
  if (editable && insertDroppedText(editor, event)) return
  const containsFiles = event.dataTransfer.types.includes('Files')
  const isOnEmptyImageBlock = (event.target as Element).closest('[data-slot=image-upload-area]') !== null
  if (!containsFiles || isOnEmptyImageBlock) return
  event.preventDefault()
  event.stopPropagation()
  // BlockNote repeats a drop below the text as a synthetic event inside the text. Handle only the original event.
  const isRepeated = 'synthetic' in event.nativeEvent
  if (editable && !isRepeated) insertDroppedImages(editor, event, showProblem)
}

function insertDroppedImages(
  editor: JournalBlockNoteEditor,
  event: DragEvent,
  showProblem: DropOptions['showProblem'],
): void {
  const block = (event.target as Element).closest<HTMLElement>('[data-node-type=blockContainer]')
  if (block?.dataset.id) editor.setTextCursorPosition(block.dataset.id)
  const isHandled = pasteImages(editor, event.dataTransfer, showProblem)
  if (!isHandled) showProblem(UNSUPPORTED_IMAGE_MESSAGE)
}

/**
 * Inserts text that was dragged from another program or page, and returns whether it did. Leaves all other drops to
 * BlockNote: text dragged within an editor, and text that is dropped beside an image.
 */
function insertDroppedText(editor: JournalBlockNoteEditor, event: DragEvent): boolean {
  const { prosemirrorView: view, prosemirrorState: state } = editor
  const { dataTransfer: data } = event
  const isFromEditor = view.dragging || data.getData('text/html').includes('data-pm-slice')
  const isOnText = view.dom.contains(event.target as Element)
  if (isFromEditor || data.types.includes('Files') || !isOnText) return false
  const position = view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos
  if (position === undefined || !state.doc.resolve(position).parent.inlineContent) return false
  view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, position)))
  if (!pasteHtmlOrText(editor, data)) return false
  view.focus()
  event.preventDefault()
  event.stopPropagation()
  return true
}
