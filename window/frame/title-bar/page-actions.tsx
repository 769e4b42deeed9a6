import { useNavigate, useParams, useSearch } from '@tanstack/react-router'
import type { ReactNode } from 'react'
import { useChat } from '../../data/chats.ts'
import { useThreadDetail } from '../../data/threads.ts'
import { lazyView } from '../../lazy-view.tsx'
import { PageActionsMenu } from '../page/page-actions-menu.tsx'
import { ThreadActionsMenu } from '../page/thread-actions-menu.tsx'

const ChatActionsMenu = lazyView(() => import('../../chat/chat-actions-menu.tsx'), 'ChatActionsMenu')

interface TitleBarPageActionsProps {
  pathname: string
  menuItems: ReactNode
}

/** The "more" menu of the current page. */
export function TitleBarPageActions({ pathname, menuItems }: TitleBarPageActionsProps) {
  if (pathname === '/reflect') return <ChatTitleBarMenu />
  if (pathname.startsWith('/thread/')) return <ThreadTitleBarMenu menuItems={menuItems} />
  if (!menuItems || !(pathname === '/journal' || pathname.startsWith('/moment/'))) return null
  return <PageActionsMenu label="More page actions">{menuItems}</PageActionsMenu>
}

function ThreadTitleBarMenu({ menuItems }: { menuItems: ReactNode }) {
  const threadId = useParams({ strict: false, select: (params) => params.threadId })
  const { data: thread } = useThreadDetail(threadId)
  const navigate = useNavigate()
  return (
    thread && (
      <ThreadActionsMenu
        key={thread.id}
        thread={thread}
        menuItems={menuItems}
        onDeleted={() => void navigate({ to: '/threads', replace: true })}
      />
    )
  )
}

function ChatTitleBarMenu() {
  const id = useSearch({ strict: false, select: (search) => search.id })
  const { data: chat } = useChat(id)
  const navigate = useNavigate()
  return (
    chat && (
      <ChatActionsMenu
        key={chat.id}
        reflection={chat}
        onDeleted={() => void navigate({ to: '/reflect', search: {}, replace: true })}
      />
    )
  )
}
