import { Outlet, useLocation, useNavigate, useRouter } from '@tanstack/react-router'
import { useCallback, useEffect, useState } from 'react'
import { lazyView } from '../lazy-view.tsx'
import { OPEN_SETTINGS_EVENT, type OpenSettingsDetail } from '../settings/open-settings.ts'
import { cn } from '../ui/cn.ts'
import { TooltipProvider } from '../ui/tooltip.tsx'
import { FindInPageBar } from './find/find-in-page-bar.tsx'
import { JournalSplitLayout } from './journal-split-layout.tsx'
import { DetailPeekNavigationProvider, useDetailPeekNavigation } from './peek/peek-navigation.tsx'
import { AppSidebar } from './sidebar/app-sidebar.tsx'
import { TitleBar } from './title-bar/title-bar.tsx'
import { TitleBarSlotsProvider } from './title-bar/title-bar-slots.tsx'
import { useShortcuts } from './use-shortcuts.ts'

const SearchDialog = lazyView(() => import('./search/search-dialog.tsx'), 'SearchDialog')
const ChatPeekDialog = lazyView(() => import('../chat/chat-peek-dialog.tsx'), 'ChatPeekDialog')
const EntryPeekDialog = lazyView(() => import('../journal/entry-peek-dialog.tsx'), 'EntryPeekDialog')
const MomentPeekDialog = lazyView(() => import('../memory/moment-peek-dialog.tsx'), 'MomentPeekDialog')
const ThreadPeekDialog = lazyView(() => import('../memory/thread-peek-dialog.tsx'), 'ThreadPeekDialog')

/**
 * The layout of the open journal: the sidebar, the title bar, the current page, and the dialogs that can open over it.
 */
export function AppLayout() {
  return (
    <DetailPeekNavigationProvider>
      <TitleBarSlotsProvider>
        <TooltipProvider>
          <LayoutContent />
          <ActivePeekDialog />
        </TooltipProvider>
      </TitleBarSlotsProvider>
    </DetailPeekNavigationProvider>
  )
}

function LayoutContent() {
  const path = useLocation({ select: (location) => location.pathname })
  const [isSidebarOpen, setSidebarOpen] = useState(true)
  const [isSearchOpen, setSearchOpen] = useState(false)
  const toggleSidebar = useCallback(() => setSidebarOpen((isOpen) => !isOpen), [])
  const openSearch = useCallback(() => setSearchOpen(true), [])
  const navigate = useNavigate()
  const openSettings = useCallback(() => void navigate({ to: '/settings', search: {} }), [navigate])
  useOpenSettingsEvent()
  const router = useRouter()
  // Close the search before another page opens. Otherwise, the search would cover the field that gets the focus on that
  // page, and Escape would no longer close the search.
  useEffect(() => router.subscribe('onBeforeNavigate', () => setSearchOpen(false)), [router])
  const isSettings = path === '/settings'
  useShortcuts({
    k: openSearch,
    K: openSearch,
    s: isSettings ? undefined : toggleSidebar,
    n: () => void navigate({ to: '/reflect', search: {} }),
    ',': openSettings,
  })

  return (
    <div className="flex h-screen overflow-hidden">
      <AppSidebar isOpen={isSidebarOpen && !isSettings} onSearchOpen={openSearch} />
      {isSettings ? (
        <div className="relative min-w-0 flex-1">
          <TitleBar overlay transparent hideNavigation hideBreadcrumb />
          <Outlet />
        </div>
      ) : (
        <div
          className={cn(
            'relative flex min-w-0 flex-1 flex-col overflow-hidden border-line bg-page',
            isSidebarOpen && 'lg:rounded-l-sheet lg:border-l',
          )}
        >
          {path === '/journal' ? (
            <JournalSplitLayout isSidebarOpen={isSidebarOpen} onToggleSidebar={toggleSidebar}>
              <Outlet />
            </JournalSplitLayout>
          ) : (
            <>
              <TitleBar isSidebarOpen={isSidebarOpen} onToggleSidebar={toggleSidebar} />
              <div className={cn('min-h-0 flex-1 overflow-y-auto', path !== '/home' && 'pt-(--notice-room)')}>
                <Outlet />
              </div>
            </>
          )}
        </div>
      )}
      <SearchDialog open={isSearchOpen} onOpenChange={setSearchOpen} />
      <FindInPageBar enabled={isFindInPageEnabledPath(path)} />
    </div>
  )
}

/** Opens the settings when another part of the program asks for it, such as the menu of the operating system. */
function useOpenSettingsEvent(): void {
  const navigate = useNavigate()
  useEffect(() => {
    const openSettings = ({ detail }: CustomEvent<OpenSettingsDetail | null>) =>
      void navigate({ to: '/settings', search: { section: detail?.section } })
    window.addEventListener(OPEN_SETTINGS_EVENT, openSettings as EventListener)
    return () => window.removeEventListener(OPEN_SETTINGS_EVENT, openSettings as EventListener)
  }, [navigate])
}

const findInPagePaths = ['/journal', '/timeline', '/threads', '/settings']

function isFindInPageEnabledPath(path: string): boolean {
  return findInPagePaths.includes(path) || path.startsWith('/moment/') || path.startsWith('/thread/')
}

function ActivePeekDialog() {
  const { activePeek, closePeek } = useDetailPeekNavigation()
  switch (activePeek?.type) {
    case 'moment':
      return <MomentPeekDialog key={activePeek.momentId} momentId={activePeek.momentId} closePage={closePeek} />
    case 'thread':
      return <ThreadPeekDialog key={activePeek.threadId} threadId={activePeek.threadId} closePage={closePeek} />
    case 'reflection': {
      const { reflectionId, messageId } = activePeek
      return (
        <ChatPeekDialog key={reflectionId} reflectionId={reflectionId} messageId={messageId} closePage={closePeek} />
      )
    }
    case 'entry':
      return <EntryPeekDialog key={activePeek.date} date={activePeek.date} closePage={closePeek} />
    default:
      return null
  }
}
