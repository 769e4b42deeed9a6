import { PeekDialogShell } from '../frame/peek/peek-dialog-shell.tsx'
import { useOpenAsFullPage } from '../frame/peek/peek-navigation.tsx'
import { ChatConversation } from './conversation/chat-conversation.tsx'

interface ChatPeekDialogProps {
  reflectionId: string
  messageId: string | undefined
  closePage: () => void
}

/** Shows a reflection in a dialog over another page. */
export function ChatPeekDialog({ reflectionId, messageId, closePage }: ChatPeekDialogProps) {
  const openFullPage = useOpenAsFullPage({ type: 'reflection', reflectionId, messageId })
  return (
    <PeekDialogShell title="Chat" description="Read or continue this chat." onClose={closePage}>
      <ChatConversation
        reflectionId={reflectionId}
        initialMessageId={messageId}
        presentation="dialog"
        onOpenFullPage={openFullPage}
      />
    </PeekDialogShell>
  )
}
