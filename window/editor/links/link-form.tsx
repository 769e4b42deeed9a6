import { LinkToolbarExtension } from '@blocknote/core/extensions'
import { useDictionary, useExtension, usePortalElement } from '@blocknote/react'
import { TextSelection } from '@tiptap/pm/state'
import { Check, ExternalLink, Unlink } from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, useState } from 'react'
import { isTrustedExternalUrl } from '#config/external-links.ts'
import { Button } from '../../ui/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import { EditorTextInput } from '../controls/text-input.tsx'
import { useJournalBlockNoteEditor } from '../schema.ts'
import { normalizeLinkUrl } from './link-url.ts'

export interface EditedLink {
  /** Empty if there is no link yet. */
  url: string
  text: string
  range: { from: number; to: number }
}

interface EditorLinkFormProps extends EditedLink {
  setToolbarOpen?: (open: boolean) => void
  setToolbarPositionFrozen?: (frozen: boolean) => void
  autoFocus?: boolean
}

/** Edits a link. The `key` creates a new form for each link, without the text that was typed for the last one. */
export function EditorLinkForm(props: EditorLinkFormProps) {
  return <LinkForm key={props.url} {...props} />
}

function LinkForm({
  url,
  text,
  range,
  setToolbarOpen,
  setToolbarPositionFrozen,
  autoFocus = true,
}: EditorLinkFormProps) {
  const editor = useJournalBlockNoteEditor()
  const links = useExtension(LinkToolbarExtension)
  const names = useDictionary().link_toolbar
  const [typedUrl, setTypedUrl] = useState(url)
  const newUrl = normalizeLinkUrl(typedUrl)

  function close() {
    setToolbarOpen?.(false)
    setToolbarPositionFrozen?.(false)
  }
  function confirm() {
    if (!newUrl) return
    editor.transact((transaction) => {
      links.editLink(newUrl, text, range.from)
      // Deselect the text, or the next keystroke would replace it.
      if (!transaction.selection.empty) transaction.setSelection(TextSelection.create(transaction.doc, range.to))
    })
    close()
  }
  function confirmWithEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter') return
    event.preventDefault()
    if (!event.nativeEvent.isComposing) confirm()
  }

  return (
    <div className="flex items-center gap-0.5 font-ui">
      <EditorTextInput
        name="url"
        icon={null}
        placeholder={names.form.url_placeholder}
        autoComplete="off"
        autoFocus={autoFocus}
        value={typedUrl}
        onChange={(event) => setTypedUrl(event.target.value)}
        onKeyDown={confirmWithEnter}
      />
      <FormButton label="Confirm link" disabled={!newUrl} onClick={confirm}>
        <Check />
      </FormButton>
      <div className="mx-1 h-4 w-px bg-line" />
      {newUrl && isTrustedExternalUrl(newUrl) && (
        <FormButton label={names.open.tooltip} onClick={() => window.open(newUrl, '_blank', 'noopener,noreferrer')}>
          <ExternalLink />
        </FormButton>
      )}
      <FormButton
        label={names.delete.tooltip}
        disabled={!url}
        onClick={() => {
          links.deleteLink(range.from)
          close()
        }}
      >
        <Unlink />
      </FormButton>
    </div>
  )
}

function FormButton({ label, ...props }: ComponentProps<typeof Button> & { label: string }) {
  const container = usePortalElement()
  return (
    <Tooltip>
      <TooltipTrigger render={<Button variant="ghost" size="icon-sm" aria-label={label} {...props} />} />
      <TooltipContent container={container}>{label}</TooltipContent>
    </Tooltip>
  )
}
