import { useLocation } from '@tanstack/react-router'
import { memo } from 'react'
import { cn } from '../../ui/cn.ts'
import { TitleBarBreadcrumbs } from './breadcrumbs.tsx'
import { CaptionButtons } from './caption-buttons.tsx'
import { EntryChatTabs } from './entry-chat-tabs.tsx'
import { TitleBarNavControls, TitleBarNavSpacer } from './nav-controls.tsx'
import { TitleBarPageActions } from './page-actions.tsx'
import { type EntryChatTabsModel, useTitleBarContentSlot } from './title-bar-slots.tsx'
import { useWindowState } from './use-window-state.ts'
import { dragRegionStyle } from './window-drag.ts'

interface TitleBarOptions {
  isSidebarOpen?: boolean
  /** If this is missing, the title bar has no button for the sidebar. */
  onToggleSidebar?: () => void
  hideBreadcrumb?: boolean
  hideNavigation?: boolean
  /** Whether the title bar is a thin strip over the page. Clicks beside its buttons then reach the page. */
  overlay?: boolean
  transparent?: boolean
  /**
   * The tabs of the chats that are open beside a day. The tabs are above the chats and have the same width (`--chats`).
   */
  chatTabs?: EntryChatTabsModel | undefined
}

/** The title bar at the top of every screen. It replaces the one of the operating system. */
export function TitleBar({
  isSidebarOpen = false,
  onToggleSidebar,
  hideBreadcrumb = false,
  hideNavigation = false,
  overlay = false,
  transparent = false,
  chatTabs,
}: TitleBarOptions) {
  const { windowState, isWindows, needsMacTrafficLightInset } = useWindowState()
  const content = useTitleBarContentSlot()
  const isFading = !overlay && content?.fadeOut === true
  const isNavigationAlwaysVisible = isSidebarOpen && !hideNavigation
  const captionButtons = isWindows && <CaptionButtons isMaximized={windowState.isMaximized} />
  const Bar = overlay ? 'div' : 'header' // screen readers would announce an empty <header>
  const fadeClassName = isFading ? hiddenClassName : 'transition-opacity duration-(--time-fade)'

  return (
    <Bar
      style={overlay ? undefined : dragRegionStyle}
      className={cn(
        'flex shrink-0 items-center select-none',
        overlay ? 'pointer-events-none absolute inset-x-0 top-0 z-20 h-7' : 'h-bar',
        !transparent && 'bg-page',
        needsMacTrafficLightInset && 'max-lg:pl-[84px]',
        !isNavigationAlwaysVisible && fadeClassName,
      )}
    >
      {overlay && <div aria-hidden style={dragRegionStyle} className="absolute inset-0" />}
      {!hideNavigation && (
        <>
          <TitleBarNavControls
            hasMacInset={needsMacTrafficLightInset}
            isOverlay={overlay}
            onToggleSidebar={onToggleSidebar}
          />
          <TitleBarNavSpacer hasMacInset={needsMacTrafficLightInset} isSidebarOpen={isSidebarOpen} />
        </>
      )}
      <div className={cn('flex h-full min-w-0 flex-1 items-center gap-2', isNavigationAlwaysVisible && fadeClassName)}>
        <div className="min-w-0 flex-1 pl-5">{!hideBreadcrumb && <TitleBarBreadcrumbs />}</div>
        {!overlay && content && <PageActions hasChats={chatTabs !== undefined} />}
        {!chatTabs && captionButtons}
      </div>
      {chatTabs && (
        <div className="flex h-full w-(--chats) shrink-0 items-center gap-1 border-l border-line pl-4 transition-[width] duration-(--time-move) group-data-still/split:transition-none starting:w-0">
          <EntryChatTabs chats={chatTabs} />
          <div className="ml-auto flex h-full items-center pr-2">{content?.chatToggle}</div>
          {captionButtons}
        </div>
      )}
    </Bar>
  )
}

/**
 * Class names that hide a part of the title bar while the user is typing. This part is shown again while the pointer is
 * over it, while it has the keyboard focus, and while one of its menus is open.
 */
const hiddenClassName =
  'opacity-0 transition-opacity duration-(--time-fade) hover:opacity-100 has-focus-visible:opacity-100 has-data-popup-open:opacity-100'

const PageActions = memo(function PageActions({ hasChats }: { hasChats: boolean }) {
  const pathname = useLocation({ select: (location) => location.pathname })
  const content = useTitleBarContentSlot()
  const isMenuFirst = pathname === '/journal' || pathname === '/reflect'
  return (
    <div className="flex shrink-0 items-center gap-0.5 pr-2 empty:hidden">
      {!isMenuFirst && content?.trailingActions}
      <TitleBarPageActions pathname={pathname} menuItems={content?.actionMenuItems} />
      {isMenuFirst && content?.trailingActions}
      {!hasChats && content?.chatToggle}
    </div>
  )
})
