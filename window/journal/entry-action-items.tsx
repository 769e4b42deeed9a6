import { Check, Copy, LockOpen, NotebookPen, Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { PinMenuItem } from '../frame/page/pin-menu-item.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../ui/dropdown-menu.tsx'
import type { EntryAction } from './entry-action-dialog.tsx'

const COPIED_MS = 2000

interface EntryActionItemsProps {
  day: DayKey
  /** Whether the journal has an entry for the day. */
  isWritten: boolean
  hasContent: boolean
  isFinished: boolean
  canFinish: boolean
  isAnalysing: boolean
  isPending: boolean
  ask: (action: EntryAction) => void
  getMarkdown: () => string | null
}

/** What can be done with a day, as items of a menu. */
export function EntryActionItems({
  day,
  isWritten,
  isFinished,
  isAnalysing,
  isPending,
  ...props
}: EntryActionItemsProps) {
  const { ask, canFinish, hasContent, getMarkdown } = props
  return (
    <>
      <PinMenuItem target={isWritten ? { type: 'entry', entryDate: day } : undefined} />
      {isFinished ? (
        <DropdownMenuItem
          disabled={isAnalysing || isPending}
          title={isAnalysing ? 'Available after analysis' : undefined}
          className="data-disabled:pointer-events-auto"
          onClick={() => ask('edit-entry')}
        >
          <LockOpen /> Edit entry
        </DropdownMenuItem>
      ) : (
        <DropdownMenuItem disabled={!canFinish || isPending} onClick={() => ask('mark-finished')}>
          <NotebookPen /> Finish entry
        </DropdownMenuItem>
      )}
      <CopyItem isDisabled={!isWritten || !hasContent} getMarkdown={getMarkdown} />
      <DropdownMenuSeparator />
      <DropdownMenuItem variant="destructive" disabled={!isWritten || isPending} onClick={() => ask('delete-entry')}>
        <Trash2 /> Delete entry
      </DropdownMenuItem>
    </>
  )
}

/** Leaves the menu open, to say that it worked. */
function CopyItem({ isDisabled, getMarkdown }: { isDisabled: boolean; getMarkdown: () => string | null }) {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    return () => clearTimeout(timer)
  }, [isCopied])

  const copy = async () => {
    const markdown = getMarkdown()
    if (markdown === null) return
    try {
      await navigator.clipboard.writeText(markdown)
      setCopied(true)
    } catch (error) {
      console.error('[EntryPage] Failed to copy entry markdown:', error)
    }
  }
  return (
    <DropdownMenuItem disabled={isDisabled} closeOnClick={false} onClick={() => void copy()}>
      {isCopied ? <Check /> : <Copy />}
      {isCopied ? 'Copied' : 'Copy as markdown'}
    </DropdownMenuItem>
  )
}
