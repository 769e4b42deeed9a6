import { LockOpen, NotebookPen, Trash2 } from 'lucide-react'
import type { DayKey } from '#shared/day-key.ts'
import { CopyMenuItem } from '../frame/page/copy-menu-item.tsx'
import { PinMenuItem } from '../frame/page/pin-menu-item.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../ui/dropdown-menu.tsx'
import type { EntryAction } from './entry-action-dialog.tsx'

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
      <CopyMenuItem
        disabled={!isWritten || !hasContent}
        getMarkdown={getMarkdown}
        failure="[EntryPage] Failed to copy entry markdown:"
      />
      <DropdownMenuSeparator />
      <DropdownMenuItem variant="destructive" disabled={!isWritten || isPending} onClick={() => ask('delete-entry')}>
        <Trash2 /> Delete entry
      </DropdownMenuItem>
    </>
  )
}
