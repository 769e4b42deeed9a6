import {
  BasicTextStyleButton,
  BlockTypeSelect,
  type BlockTypeSelectItem,
  blockTypeSelectItems,
  FormattingToolbar,
} from '@blocknote/react'
import { InsertLinkButton } from '../../editor/links/insert-link-button.tsx'
import { type ComposerBlockNoteEditor, useComposerBlockNoteEditor } from './composer-schema.ts'

export function ComposerFormattingToolbar() {
  const editor = useComposerBlockNoteEditor()
  return (
    <FormattingToolbar>
      <BlockTypeSelect items={getBlockTypeItems(editor)} />
      <BasicTextStyleButton basicTextStyle="bold" />
      <BasicTextStyleButton basicTextStyle="italic" />
      <InsertLinkButton />
    </FormattingToolbar>
  )
}

/** Returns the menu items for the blocks that a message can contain. */
function getBlockTypeItems({ dictionary, schema }: ComposerBlockNoteEditor): BlockTypeSelectItem[] {
  const items: BlockTypeSelectItem[] = []
  for (const { props, ...item } of blockTypeSelectItems(dictionary)) {
    const level = props?.level
    const isSupported = item.type in schema.blockSpecs && !props?.isToggleable && Number(level ?? 1) <= 3
    // Keep only the property `level`. BlockNote hides items with properties that our headings don't have, such as
    // `isToggleable`.
    if (isSupported) items.push(level ? { ...item, props: { level } } : item)
  }
  return items
}
