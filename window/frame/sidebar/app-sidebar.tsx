import { useLocation } from '@tanstack/react-router'
import { cn } from '../../ui/cn.ts'
import { ScrollArea } from '../../ui/scroll-area.tsx'
import { AnalysisActivityCard } from './analysis-activity-card.tsx'
import { homeNavItems, journalNavItems, memoryNavItems, SidebarNavList } from './nav-list.tsx'
import { PinnedList } from './pinned-list.tsx'
import { SessionExpiredCard } from './session-expired-card.tsx'
import { SidebarGroup } from './sidebar-group.tsx'
import { ThemeMenu } from './theme-menu.tsx'

/** Closed, it keeps what it shows, out of reach and without width. */
export function AppSidebar({ isOpen }: { isOpen: boolean }) {
  const currentPath = useLocation({ select: (location) => location.pathname })
  return (
    <aside
      data-slot="sidebar"
      inert={!isOpen}
      aria-hidden={!isOpen}
      className={cn(
        'shrink-0 overflow-hidden transition-[width] duration-(--time-move) max-lg:hidden',
        isOpen ? 'w-sidebar' : 'w-0',
      )}
    >
      <div
        className={cn(
          'flex h-full w-sidebar flex-col px-3 pb-2 transition duration-(--time-move)',
          !isOpen && '-translate-x-6 opacity-0',
        )}
      >
        {/* Under the title bar's controls. */}
        <div className="h-11 shrink-0" />
        <SidebarNavList items={[...homeNavItems, ...journalNavItems]} currentPath={currentPath} />
        <SidebarGroup label="Memory">
          <SidebarNavList items={memoryNavItems} currentPath={currentPath} />
        </SidebarGroup>
        <ScrollArea className="-mx-3 mt-6 flex-1" viewportClassName="px-3">
          <PinnedList />
        </ScrollArea>
        <SessionExpiredCard />
        <AnalysisActivityCard />
        <div className="mt-2 flex justify-end">
          <ThemeMenu />
        </div>
      </div>
    </aside>
  )
}
