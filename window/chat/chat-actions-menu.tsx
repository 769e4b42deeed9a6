import { Pencil, ShieldCheck, Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { CHAT_NAME_MAX_LENGTH, type ChatRecord } from '#shared/chats.ts'
import { chatDisplayName, useDeleteChat, useRenameChat } from '../data/chats.ts'
import { DeletionDialog } from '../frame/page/deletion-dialog.tsx'
import { PageActionsMenu } from '../frame/page/page-actions-menu.tsx'
import { PinMenuItem } from '../frame/page/pin-menu-item.tsx'
import { RenameDialog } from '../frame/page/rename-dialog.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../ui/dropdown-menu.tsx'
import { ChatPrivacyDialog } from './privacy/chat-privacy-dialog.tsx'

interface ChatActionsMenuProps {
  reflection: Pick<ChatRecord, 'id' | 'name'>
  onDeleted: () => void
}

type OpenDialog = 'rename' | 'delete' | 'privacy'

/** The menu for a reflection: pin, rename, privacy and delete. */
export function ChatActionsMenu({ reflection, onDeleted }: ChatActionsMenuProps) {
  const { id, name } = reflection
  const displayName = chatDisplayName(reflection)
  const trigger = useRef<HTMLButtonElement>(null)
  const [dialog, setDialog] = useState<OpenDialog>()
  const closeDialog = () => setDialog(undefined)
  const renaming = useRenameChat()
  const deletion = useDeleteChat()
  const openDialog = (next: OpenDialog) => {
    if (renaming.isError) renaming.reset()
    if (deletion.isError) deletion.reset()
    setDialog(next)
  }

  return (
    <>
      <PageActionsMenu ref={trigger} label={`Actions for ${displayName}`} className="min-w-60">
        <PinMenuItem target={{ type: 'reflection', id }} unpinnedLabel="Pin" />
        <DropdownMenuItem onClick={() => openDialog('rename')}>
          <Pencil /> Rename
        </DropdownMenuItem>
        <DropdownMenuItem onClick={() => openDialog('privacy')}>
          <ShieldCheck /> Chat privacy and AI verification
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem variant="destructive" onClick={() => openDialog('delete')}>
          <Trash2 /> Delete chat
        </DropdownMenuItem>
      </PageActionsMenu>
      <RenameDialog
        isOpen={dialog === 'rename'}
        onClose={closeDialog}
        itemKind="chat"
        name={name}
        maxLength={CHAT_NAME_MAX_LENGTH}
        renaming={renaming}
        onRename={(next) => renaming.mutate({ id, name: next }, { onSuccess: closeDialog })}
      />
      <ChatPrivacyDialog open={dialog === 'privacy'} onOpenChange={closeDialog} finalFocus={trigger} />
      <DeletionDialog
        isOpen={dialog === 'delete'}
        onClose={closeDialog}
        title="Delete chat?"
        description={`"${displayName}" and all its messages will be permanently removed.`}
        failure="Couldn't delete this chat. Nothing was changed."
        deletion={deletion}
        onDelete={() =>
          deletion.mutate(
            { id },
            {
              onSuccess: () => {
                closeDialog()
                onDeleted()
              },
            },
          )
        }
      />
    </>
  )
}
