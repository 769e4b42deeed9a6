import { Check, Copy } from 'lucide-react'
import { DropdownMenuItem } from '../../ui/dropdown-menu.tsx'
import { useCopied } from '../../ui/use-copied.ts'

const COPIED_MS = 2000

interface CopyMenuItemProps {
  disabled?: boolean
  /** Null when there is nothing to copy after all. */
  getMarkdown: () => string | null
  /** For the console, when the clipboard refuses. */
  failure: string
}

/** Leaves the menu open, to say that it worked. */
export function CopyMenuItem({ disabled, getMarkdown, failure }: CopyMenuItemProps) {
  const { isCopied, showCopied } = useCopied(COPIED_MS)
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
