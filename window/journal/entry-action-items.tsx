import { LockOpen, NotebookPen, Trash2 } from 'lucide-react'
import type { DayKey } from '#shared/day-key.ts'
import { CopyMenuItem } from '../frame/page/copy-menu-item.tsx'
import { PinMenuItem } from '../frame/page/pin-menu-item.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../ui/dropdown-menu.tsx'
import type { EntryAction } from './entry-action-dialog.tsx'

interface EntryActionItemsProps {
  day: DayKey
  hasEntry: boolean
  hasContent: boolean
  isFinished: boolean
  canFinish: boolean
  isAnalysing: boolean
  isPending: boolean
  openActionDialog: (action: EntryAction) => void
  getMarkdown: () => string | null
}

export function EntryActionItems({
  day,
  hasEntry,
  isFinished,
  isAnalysing,
  isPending,
  ...props
}: EntryActionItemsProps) {
  const { openActionDialog, canFinish, hasContent, getMarkdown } = props
  return (
    <>
      <PinMenuItem target={hasEntry ? { type: 'entry', entryDate: day } : undefined} />
      {isFinished ? (
        <DropdownMenuItem
          disabled={isAnalysing || isPending}
          title={isAnalysing ? 'Available after analysis' : undefined}
          className="data-disabled:pointer-events-auto"
          onClick={() => openActionDialog('edit-entry')}
        >
          <LockOpen /> Edit entry
        </DropdownMenuItem>
      ) : (
        <DropdownMenuItem disabled={!canFinish || isPending} onClick={() => openActionDialog('mark-finished')}>
          <NotebookPen /> Finish entry
        </DropdownMenuItem>
      )}
      <CopyMenuItem
        disabled={!hasEntry || !hasContent}
        getMarkdown={getMarkdown}
        failure="[EntryPage] Failed to copy entry markdown:"
      />
      <DropdownMenuSeparator />
      <DropdownMenuItem
        variant="destructive"
        disabled={!hasEntry || isPending}
        onClick={() => openActionDialog('delete-entry')}
      >
        <Trash2 /> Delete entry
      </DropdownMenuItem>
    </>
  )
}
