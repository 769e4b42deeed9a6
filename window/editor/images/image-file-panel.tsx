import { type FilePanelProps, useEditorState } from '@blocknote/react'
import { EditorFilePanel } from '../controls/file-panel.tsx'
import { useJournalKitEditor } from '../schema.ts'
import { ImageUploadArea, useImageUpload } from './image-upload.tsx'

const UPLOAD = 'Upload'

/** Opens at an image block to give it its image, or another one. */
export function ImageFilePanel({ blockId }: FilePanelProps) {
  const editor = useJournalKitEditor()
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
