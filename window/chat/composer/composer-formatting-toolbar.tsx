import { BasicTextStyleButton, BlockTypeSelect, blockTypeSelectItems, FormattingToolbar } from '@blocknote/react'
import { InsertLinkButton } from '../../editor/links/insert-link-button.tsx'
import { useComposerBlockNoteEditor } from './composer-schema.ts'

/** The toolbar that formats the selected text of a message. */
export function ComposerFormattingToolbar() {
  const { dictionary, schema } = useComposerBlockNoteEditor()
  const items = blockTypeSelectItems(dictionary)
    .filter(({ type, props }) => type in schema.blockSpecs && !props?.isToggleable && Number(props?.level ?? 1) <= 3)
    .map(({ props, ...item }) => ({ ...item, ...(props?.level && { props: { level: props.level } }) }))
  return (
    <FormattingToolbar>
      <BlockTypeSelect items={items} />
      <BasicTextStyleButton basicTextStyle="bold" />
      <BasicTextStyleButton basicTextStyle="italic" />
      <InsertLinkButton />
    </FormattingToolbar>
  )
}
