import { ShowSelectionExtension } from '@blocknote/core/extensions'
import { useDictionary, useEditorState, useExtension, usePortalElement } from '@blocknote/react'
import { useEffect, useState } from 'react'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx'
import { EditorToolbarButton } from '../controls/toolbar.tsx'
import { useJournalBlockNoteEditor } from '../schema.ts'
import { hasTextBlockSelected } from '../selection.ts'
import { type EditedLink, EditorLinkForm } from './link-form.tsx'

/** The toolbar button that adds a link to the selected text, or edits its link. */
export function InsertLinkButton() {
  const editor = useJournalBlockNoteEditor()
  const link = useEditorState({
    editor,
    selector: (): EditedLink | null => {
      if (!editor.isEditable || !hasTextBlockSelected(editor)) return null
      const { from, to } = editor.prosemirrorState.selection
      return { url: editor.getSelectedLinkUrl() ?? '', text: editor.getSelectedText(), range: { from, to } }
    },
  })
  // When the selection changes, the new `key` makes React create a new button. This closes the popover of the old one.
  return link && <LinkButton key={JSON.stringify(link)} {...link} />
}

function LinkButton(link: EditedLink) {
  const editor = useJournalBlockNoteEditor()
  const { tooltip } = useDictionary().formatting_toolbar.link
  const { showSelection } = useExtension(ShowSelectionExtension)
  const container = usePortalElement()
  const [isOpen, setIsOpen] = useState(false)

  useEffect(() => {
    showSelection(isOpen, 'createLinkButton')
    return () => showSelection(false, 'createLinkButton')
  }, [isOpen, showSelection])

  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger
        render={<EditorToolbarButton data-test="createLink" label={tooltip} mainTooltip={tooltip} icon={null} />}
      />
      <PopoverContent
        container={container}
        finalFocus={() => editor.domElement}
        className="w-96 max-w-[calc(100vw-1.25rem)] p-1.5"
      >
        <EditorLinkForm {...link} setToolbarOpen={setIsOpen} />
      </PopoverContent>
    </Popover>
  )
}
