import { getRouteApi, Navigate } from '@tanstack/react-router'
import { useChats } from '../data/chats.ts'
import { useProvenMissing } from '../data/proven-missing.ts'
import { Spinner } from '../ui/spinner.tsx'
import { ChatConversation } from './conversation/chat-conversation.tsx'
import { UnreadableChat } from './conversation/unreadable-chat.tsx'
import { NewChatScreen } from './new-chat/new-chat-screen.tsx'

const route = getRouteApi('/_app/reflect')

export function ReflectPage() {
  const { id, messageId } = route.useSearch()
  return id ? <StoredChat key={id} id={id} messageId={messageId} /> : <NewChatScreen />
}

function StoredChat({ id, messageId }: { id: string; messageId: string | undefined }) {
  const list = useChats()
  const isIt = (chat: { id: string }) => chat.id === id
  const isGone = useProvenMissing(list, isIt)

  if (list.data?.some(isIt)) return <ChatConversation reflectionId={id} initialMessageId={messageId} />
  if (isGone) return <Navigate to="/reflect" search={{}} replace />
  if (list.isError) return <UnreadableChat onRetry={() => void list.refetch()} />
  return <Spinner className="absolute inset-0 m-auto" />
}
