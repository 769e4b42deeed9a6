import { FilePanelExtension } from '@blocknote/core/extensions'
import {
  BasicTextStyleButton,
  FileDeleteButton,
  FormattingToolbar,
  NestBlockButton,
  TableCellMergeButton,
  TextAlignButton,
  UnnestBlockButton,
  useDictionary,
  useEditorState,
  useExtension,
} from '@blocknote/react'
import { ImageUp } from 'lucide-react'
import { ColorStyleButton } from './colors.tsx'
import { EditorToolbarButton } from './controls/toolbar.tsx'
import { InsertLinkButton } from './links/insert-link-button.tsx'
import { useJournalBlockNoteEditor } from './schema.ts'
import { getSelectedBlocks } from './selection.ts'

/** The toolbar at selected text or a selected image. Each button is shown only if it can be used there. */
export function EditorFormattingToolbar() {
  const editor = useJournalBlockNoteEditor()
  const isDivider = useEditorState({
    editor,
    selector: () => {
      const [block, ...others] = getSelectedBlocks(editor)
      return block?.type === 'divider' && others.length === 0
    },
  })
  if (isDivider) return null
  return (
    <FormattingToolbar>
      <TableCellMergeButton />
      <ReplaceImageButton />
      <FileDeleteButton />
      <BasicTextStyleButton basicTextStyle="bold" />
      <BasicTextStyleButton basicTextStyle="italic" />
      <BasicTextStyleButton basicTextStyle="underline" />
      <BasicTextStyleButton basicTextStyle="strike" />
      <TextAlignButton textAlignment="left" />
      <TextAlignButton textAlignment="center" />
      <TextAlignButton textAlignment="right" />
      <ColorStyleButton />
      <NestBlockButton />
      <UnnestBlockButton />
      <InsertLinkButton />
    </FormattingToolbar>
  )
}

/**
 * Opens the panel to replace the selected image. BlockNote's own panel also accepts URLs, but an entry can't contain
 * images from the web.
 */
function ReplaceImageButton() {
  const editor = useJournalBlockNoteEditor()
  const label = useDictionary().formatting_toolbar.file_replace.tooltip.image
  const filePanel = useExtension(FilePanelExtension)
  const imageId = useEditorState({
    editor,
    selector: () => {
      const [block, ...others] = getSelectedBlocks(editor)
      return editor.isEditable && block?.type === 'image' && others.length === 0 ? block.id : null
    },
  })
  if (!imageId || !label) return null
  return (
    <EditorToolbarButton
      label={label}
      mainTooltip={label}
      icon={<ImageUp aria-hidden />}
      onClick={() => filePanel.showMenu(imageId)}
    />
  )
}
