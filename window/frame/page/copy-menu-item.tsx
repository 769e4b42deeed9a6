import { Check, Copy } from 'lucide-react'
import { DropdownMenuItem } from '../../ui/dropdown-menu.tsx'
import { useCopied } from '../../ui/use-copied.ts'

const SHOW_COPIED_MS = 2000

interface CopyMenuItemProps {
  disabled?: boolean
  /** Returns null if there is nothing to copy. */
  getMarkdown: () => string | null
  /** Message for the console if copying fails. */
  failure: string
}

/** Menu item that copies a text as Markdown. The menu stays open, so that the user sees the word "Copied". */
export function CopyMenuItem({ disabled, getMarkdown, failure }: CopyMenuItemProps) {
  const { isCopied, showCopied } = useCopied(SHOW_COPIED_MS)
  const copy = async () => {
    const markdown = getMarkdown()
    if (markdown === null) return
    try {
      await navigator.clipboard.writeText(markdown)
      showCopied()
    } catch (error) {
      console.error(failure, error)
    }
  }
  return (
    <DropdownMenuItem disabled={disabled} closeOnClick={false} onClick={() => void copy()}>
      {isCopied ? <Check /> : <Copy />}
      {isCopied ? 'Copied' : 'Copy as markdown'}
    </DropdownMenuItem>
  )
}
