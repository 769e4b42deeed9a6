import { Outlet } from '@tanstack/react-router'
import { useCallback, useEffect, useState } from 'react'
import { lazyView } from '../lazy-view.tsx'
import { cn } from '../ui/cn.ts'
import { TooltipProvider } from '../ui/tooltip.tsx'
import { DetailPeekNavigationProvider, useDetailPeekNavigation } from './peek/peek-navigation.tsx'
import { AppSidebar } from './sidebar/app-sidebar.tsx'
import { TitleBar } from './title-bar/title-bar.tsx'
import { TitleBarSlotsProvider } from './title-bar/title-bar-slots.tsx'

const EntryPeekDialog = lazyView(() => import('../journal/entry-peek-dialog.tsx'), 'EntryPeekDialog')
const MomentPeekDialog = lazyView(() => import('../memory/moment-peek-dialog.tsx'), 'MomentPeekDialog')
const ThreadPeekDialog = lazyView(() => import('../memory/thread-peek-dialog.tsx'), 'ThreadPeekDialog')

/** The frame of the open journal. */
export function AppLayout() {
  return (
    <DetailPeekNavigationProvider>
      <TitleBarSlotsProvider>
        <TooltipProvider>
          <Frame />
          <PeekDialog />
        </TooltipProvider>
      </TitleBarSlotsProvider>
    </DetailPeekNavigationProvider>
  )
}

function Frame() {
  const [isSidebarOpen, setSidebarOpen] = useState(true)
  const toggleSidebar = useCallback(() => setSidebarOpen((isOpen) => !isOpen), [])
  useShortcut('s', toggleSidebar)

  return (
    <div className="flex h-screen overflow-hidden">
      <AppSidebar isOpen={isSidebarOpen} />
      <div
        className={cn(
          'relative flex min-w-0 flex-1 flex-col overflow-hidden border-line bg-page',
          isSidebarOpen && 'lg:rounded-l-sheet lg:border-l',
        )}
      >
        <TitleBar isSidebarOpen={isSidebarOpen} onToggleSidebar={toggleSidebar} />
        <div className="min-h-0 flex-1 overflow-y-auto">
          <Outlet />
        </div>
      </div>
    </div>
  )
}

function PeekDialog() {
  const { activePeek, closePeek } = useDetailPeekNavigation()
  switch (activePeek?.type) {
    case 'moment':
      return <MomentPeekDialog key={activePeek.momentId} momentId={activePeek.momentId} closePage={closePeek} />
    case 'thread':
      return <ThreadPeekDialog key={activePeek.threadId} threadId={activePeek.threadId} closePage={closePeek} />
    case 'entry':
      return <EntryPeekDialog key={activePeek.date} date={activePeek.date} closePage={closePeek} />
    default:
      return null
  }
}

/** A letter pressed together with the command or the control key, on every platform. */
function useShortcut(key: string, act: () => void): void {
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || event.key !== key) return
      event.preventDefault()
      act()
    }
    window.addEventListener('keydown', listen)
    return () => window.removeEventListener('keydown', listen)
  }, [key, act])
}
