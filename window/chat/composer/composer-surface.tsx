import { BlockNoteViewRaw, FormattingToolbarController } from '@blocknote/react'
import { useTheme } from 'next-themes'
import { type DragEvent, memo, type ReactNode } from 'react'
import { EditorUiKitProvider, withoutDefaultUi } from '../../editor/controls/editor-ui-kit.tsx'
import { cleanCopiedText } from '../../editor/corrections/copy-text.ts'
import { LinkHoverPopover } from '../../editor/links/link-hover-popover.tsx'
import type { ComposerKitEditor } from './composer-schema.ts'
import { ComposerFormattingToolbar } from './composer-toolbar.tsx'
import '../../editor/editor.css'
import './composer.css'

interface ComposerSurfaceProps {
  editor: ComposerKitEditor
  editable: boolean
  children?: ReactNode
}

/** Not drawn again with each letter. */
export const ComposerSurface = memo(function ComposerSurface({ editor, editable, children }: ComposerSurfaceProps) {
  const { resolvedTheme } = useTheme()
  return (
    <div
      className="journal-editor message-editor @container"
      onDropCapture={refuseFiles}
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

/** A message holds no files, and the browser would open one in place of the journal. */
function refuseFiles(event: DragEvent) {
  if (!event.dataTransfer.types.includes('Files')) return
  event.preventDefault()
  event.stopPropagation()
}
