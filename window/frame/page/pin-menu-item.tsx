import { Pin } from 'lucide-react'
import type { PinTarget } from '#shared/pinned.ts'
import { usePinMutations, usePinStatus } from '../../data/pinned.ts'
import { DropdownMenuItem } from '../../ui/dropdown-menu.tsx'
import { toast } from '../../ui/toast.tsx'

interface PinMenuItemProps {
  /** Absent as long as there is nothing to pin. */
  target: PinTarget | undefined
  unpinnedLabel?: string
}

/** Pins a day, moment, thread or chat to the sidebar, or takes it off again. */
export function PinMenuItem({ target, unpinnedLabel = 'Pin to sidebar' }: PinMenuItemProps) {
  const { data: status } = usePinStatus(target)
  const { pin, unpin } = usePinMutations()
  const isPinned = status?.isPinned === true

  const toggle = () => {
    if (isPinned && status.pinnedId) unpin.mutateAsync(status.pinnedId).catch(tellPinFailure)
    else if (target) pin.mutateAsync(target).catch(tellPinFailure)
  }
  return (
    <DropdownMenuItem disabled={!target || pin.isPending || unpin.isPending} onClick={toggle}>
      <Pin className={isPinned ? 'fill-current' : undefined} />
      {isPinned ? 'Unpin' : unpinnedLabel}
    </DropdownMenuItem>
  )
}

/** By the time of the answer the menu is closed, and the sidebar has no place to tell of it. */
export function tellPinFailure(): void {
  toast.error("Couldn't update this pin. Please try again.", { duration: 4000 })
}
