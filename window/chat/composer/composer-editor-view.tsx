import { BlockNoteViewRaw, FormattingToolbarController } from '@blocknote/react'
import { useTheme } from 'next-themes'
import { type DragEvent, memo, type ReactNode } from 'react'
import { EditorUiKitProvider, withoutDefaultUi } from '../../editor/controls/editor-ui-kit.tsx'
import { cleanCopiedText } from '../../editor/corrections/copy-text.ts'
import { LinkHoverPopover } from '../../editor/links/link-hover-popover.tsx'
import { ComposerFormattingToolbar } from './composer-formatting-toolbar.tsx'
import type { ComposerBlockNoteEditor } from './composer-schema.ts'
import '../../editor/editor.css'
import './composer.css'

interface ComposerEditorViewProps {
  editor: ComposerBlockNoteEditor
  editable: boolean
  children?: ReactNode
}

/** Renders the editor of a message. `memo` avoids rendering it again for each typed character. */
export const ComposerEditorView = memo(function ComposerEditorView({
  editor,
  editable,
  children,
}: ComposerEditorViewProps) {
  const { resolvedTheme } = useTheme()
  return (
    <div
      className="journal-editor message-editor @container"
      onDropCapture={rejectDroppedFiles}
      onCopy={cleanCopiedText}
      onCut={cleanCopiedText}
    >
      <EditorUiKitProvider>
        <BlockNoteViewRaw
          editor={editor}
          editable={editable}
          theme={resolvedTheme === 'dark' ? 'dark' : 'light'}
          {...withoutDefaultUi}
        >
          <FormattingToolbarController formattingToolbar={ComposerFormattingToolbar} />
          <LinkHoverPopover />
          {children}
        </BlockNoteViewRaw>
      </EditorUiKitProvider>
    </div>
  )
})

/**
 * Ignores dropped files, since a message can't contain them. Otherwise, the browser would leave the page and open the
 * file.
 */
function rejectDroppedFiles(event: DragEvent) {
  if (!event.dataTransfer.types.includes('Files')) return
  event.preventDefault()
  event.stopPropagation()
}
