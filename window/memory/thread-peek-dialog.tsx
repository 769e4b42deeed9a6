import { PeekDialogShell } from '../frame/peek/peek-dialog-shell.tsx'
import { useOpenAsFullPage } from '../frame/peek/peek-navigation.tsx'
import { ThreadPage } from './thread-page.tsx'

export function ThreadPeekDialog({ threadId, closePage }: { threadId: string; closePage: () => void }) {
  const openFullPage = useOpenAsFullPage({ type: 'thread', threadId })
  return (
    <PeekDialogShell
      title="Thread details"
      description="Review this thread and its connected memories."
      onClose={closePage}
    >
      <ThreadPage threadId={threadId} onDeleted={closePage} onOpenFullPage={openFullPage} presentation="dialog" />
    </PeekDialogShell>
  )
}
