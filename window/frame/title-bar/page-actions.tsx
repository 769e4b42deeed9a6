import { useNavigate, useParams, useSearch } from '@tanstack/react-router'
import { Ellipsis } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useChat } from '../../data/chats.ts'
import { useThreadDetail } from '../../data/threads.ts'
import { lazyView } from '../../lazy-view.tsx'
import { Button } from '../../ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../ui/dropdown-menu.tsx'
import { ThreadActionsMenu } from '../page/thread-actions-menu.tsx'
import { noDragStyle } from './window-drag.ts'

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

export function PageActionsMenu({ label, children }: { label: string; children: ReactNode }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <MoreButton aria-label={label} />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" sideOffset={6} className="w-52">
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  )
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
        trigger={<MoreButton aria-label="More thread actions" />}
        contentClassName="w-52"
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

function MoreButton(props: ComponentProps<typeof Button>) {
  return (
    <Button variant="ghost" size="icon-sm" style={noDragStyle} {...props}>
      <Ellipsis />
    </Button>
  )
}
