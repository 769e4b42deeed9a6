import { type FilePanelProps, useEditorState } from '@blocknote/react'
import { EditorFilePanel } from '../controls/file-panel.tsx'
import { useJournalBlockNoteEditor } from '../schema.ts'
import { ImageUploadArea, useImageUpload } from './image-upload.tsx'

const UPLOAD = 'Upload'

/** The panel beside an image block. In this panel, the user adds or replaces the image. */
export function ImageFilePanel({ blockId }: FilePanelProps) {
  const editor = useJournalBlockNoteEditor()
  const isShown = useEditorState({
    editor,
    selector: () => editor.isEditable && editor.getBlock(blockId)?.type === 'image',
  })
  const upload = useImageUpload(editor, blockId)
  if (!isShown) return null
  return (
    <EditorFilePanel
      tabs={[{ name: UPLOAD, tabPanel: <ImageUploadArea panel {...upload} /> }]}
      defaultOpenTab={UPLOAD}
      openTab={UPLOAD}
      setOpenTab={() => {}}
      loading={upload.loading}
    />
  )
}
