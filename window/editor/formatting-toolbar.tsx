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
import { useJournalKitEditor } from './schema.ts'
import { blocksAtSelection } from './selection.ts'

/** Each button shows itself only where it has something to do. */
export function EditorFormattingToolbar() {
  const editor = useJournalKitEditor()
  const isDivider = useEditorState({
    editor,
    selector: () => {
      const [block, ...others] = blocksAtSelection(editor)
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

/** Opens the image's own panel. The editor kit's panel would also take web addresses, which no entry may hold. */
function ReplaceImageButton() {
  const editor = useJournalKitEditor()
  const label = useDictionary().formatting_toolbar.file_replace.tooltip.image
  const filePanel = useExtension(FilePanelExtension)
  const imageId = useEditorState({
    editor,
    selector: () => {
      const [block, ...others] = blocksAtSelection(editor)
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
