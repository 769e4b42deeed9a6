import { Pin } from 'lucide-react'
import type { PinTarget } from '#shared/pinned.ts'
import { usePinMutations, usePinStatus } from '../../data/pinned.ts'
import { DropdownMenuItem } from '../../ui/dropdown-menu.tsx'
import { toast } from '../../ui/toast.tsx'

interface PinMenuItemProps {
  /** Undefined if there is nothing to pin, such as on a day without an entry. */
  target: PinTarget | undefined
  unpinnedLabel?: string
}

/** Menu item that pins a day, moment, thread or chat to the sidebar, or unpins it. */
export function PinMenuItem({ target, unpinnedLabel = 'Pin to sidebar' }: PinMenuItemProps) {
  const { data: status } = usePinStatus(target)
  const { pin, unpin } = usePinMutations()
  const isPinned = status?.isPinned === true

  const togglePin = () => {
    if (isPinned && status.pinnedId) unpin.mutateAsync(status.pinnedId).catch(showPinError)
    else if (target) pin.mutateAsync(target).catch(showPinError)
  }
  return (
    <DropdownMenuItem disabled={!target || pin.isPending || unpin.isPending} onClick={togglePin}>
      <Pin className={isPinned ? 'fill-current' : undefined} />
      {isPinned ? 'Unpin' : unpinnedLabel}
    </DropdownMenuItem>
  )
}

/**
 * Shows a toast, because there is no other place for the error: the menu is already closed when the request fails, and
 * the sidebar has no space for a message.
 */
export function showPinError(): void {
  toast.error("Couldn't update this pin. Please try again.", { duration: 4000 })
}
