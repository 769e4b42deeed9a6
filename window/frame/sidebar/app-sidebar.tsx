import { Link, useLocation } from '@tanstack/react-router'
import { MessageCircle, Search, Settings } from 'lucide-react'
import { cn } from '../../ui/cn.ts'
import { Kbd } from '../../ui/kbd.tsx'
import { ScrollArea } from '../../ui/scroll-area.tsx'
import { shortcutLabel } from '../platform.ts'
import { AnalysisActivityCard } from './analysis-activity-card.tsx'
import { homeNavItems, journalNavItems, memoryNavItems, SidebarNavList, sidebarRowClassName } from './nav-list.tsx'
import { PinnedList } from './pinned-list.tsx'
import { SessionExpiredCard } from './session-expired-card.tsx'
import { SidebarGroup } from './sidebar-group.tsx'
import { ThemeMenu } from './theme-menu.tsx'

interface AppSidebarProps {
  /** A closed sidebar stays mounted, but has no width and can't get the focus. */
  isOpen: boolean
  onSearchOpen: () => void
}

export function AppSidebar({ isOpen, onSearchOpen }: AppSidebarProps) {
  const currentPath = useLocation({ select: (location) => location.pathname })
  return (
    <aside
      data-slot="sidebar"
      inert={!isOpen}
      aria-hidden={!isOpen}
      className={cn(
        'shrink-0 overflow-hidden select-none transition-[width] duration-(--time-move) max-lg:hidden',
        isOpen ? 'w-sidebar' : 'w-0',
        // The settings page has its own sidebar in the same place. Hide this sidebar without an animation, because it
        // would push the other one aside while it closes.
        currentPath === '/settings' && 'hidden',
      )}
    >
      <div
        className={cn(
          'flex h-full w-sidebar flex-col px-3 pb-2 transition duration-(--time-move)',
          !isOpen && '-translate-x-6 opacity-0',
        )}
      >
        {/* Empty space under the buttons of the title bar, which are drawn over the sidebar. */}
        <div className="h-11 shrink-0" />
        <SidebarNavList label="Journal" items={[...homeNavItems, ...journalNavItems]} currentPath={currentPath} />
        <button type="button" onClick={onSearchOpen} className={cn(sidebarRowClassName(), 'mt-0.5 text-left')}>
          <Search />
          <span className="flex-1">Search</span>
          <ShortcutHint>K</ShortcutHint>
        </button>
        <Link
          to="/reflect"
          search={{}}
          aria-current={currentPath === '/reflect' ? 'page' : undefined}
          className={cn(sidebarRowClassName(currentPath === '/reflect'), 'mt-0.5')}
        >
          <MessageCircle />
          <span className="flex-1">Chat</span>
          <ShortcutHint>N</ShortcutHint>
        </Link>
        <SidebarGroup label="Memory">
          <SidebarNavList label="Memory" items={memoryNavItems} currentPath={currentPath} />
        </SidebarGroup>
        <ScrollArea className="-mx-3 mt-5 flex-1" viewportClassName="fade-overflow px-3">
          <PinnedList />
        </ScrollArea>
        <SessionExpiredCard />
        <AnalysisActivityCard />
        <div className="mt-2 flex items-center gap-1">
          <Link to="/settings" search={{}} className={cn(sidebarRowClassName(), 'flex-1')}>
            <Settings />
            Settings
          </Link>
          <ThemeMenu />
        </div>
      </div>
    </aside>
  )
}

function ShortcutHint({ children }: { children: string }) {
  return (
    <Kbd className="opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100">{shortcutLabel(children)}</Kbd>
  )
}
