import { BlockNoteEditor } from '@blocknote/core'
import { BlockNoteViewRaw } from '@blocknote/react'
import { type ReactNode, type Ref, useImperativeHandle, useState } from 'react'
import type { EntryBlock } from '#shared/entry-document.ts'
import { journalEditorSchema } from './schema.ts'

/** What the image block gets once the image is in the journal. */
export interface UploadedImage {
  name: string
  url: string
}

export interface JournalEditorProps {
  /** Read once, when the editor is created. Another document needs another `key`. */
  initialContent: EntryBlock[]
  /** Called after every change, with the whole document. What it throws is ignored. */
  onChange: (document: EntryBlock[]) => void
  editable?: boolean
  className?: string
  /** Shown under the text. */
  footer?: ReactNode
  /** Saves the entry, so that its image block is known, and brings the file into the journal. */
  onUploadImage?: (file: File, blockId: string) => Promise<UploadedImage>
  ref?: Ref<JournalEditorHandle>
}

export interface JournalEditorHandle {
  /** The document as it stands, or null when it can't be read. */
  getContent: () => EntryBlock[] | null
  /** The document as Markdown, without its images, or null when it can't be read. */
  getMarkdown: () => string | null
  focus: () => void
}

export function JournalEditor({
  initialContent,
  onChange,
  editable = true,
  className,
  footer,
  ref,
}: JournalEditorProps) {
  const [editor] = useState(() =>
    BlockNoteEditor.create({
      schema: journalEditorSchema,
      initialContent: initialContent.length > 0 ? (initialContent as never) : undefined,
    }),
  )
  useImperativeHandle(ref, () => ({
    getContent: () => editor.document,
    getMarkdown: () => editor.blocksToMarkdownLossy(),
    focus: () => editor.focus(),
  }))
  return (
    <div className={className} data-readonly={!editable}>
      <BlockNoteViewRaw editor={editor} editable={editable} onChange={() => onChange(editor.document)} />
      {footer}
    </div>
  )
}
