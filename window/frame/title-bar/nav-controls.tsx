import { useLocation, useRouter } from '@tanstack/react-router'
import { ArrowLeft, ArrowRight, PanelLeft } from 'lucide-react'
import { memo } from 'react'
import { useAppStore } from '../../state/app-store.ts'
import { cn } from '../../ui/cn.ts'
import { shortcutLabel } from '../platform.ts'
import { TitleBarIconButton } from './title-bar-icon-button.tsx'

const MAC_TRAFFIC_LIGHT_INSET_PX = 84
const WINDOW_EDGE_PX = 8
/** Width of the three buttons in the title bar (sidebar, back, forward), with a small space after them. */
const TITLE_BAR_NAV_WIDTH_PX = 92

const leftInsetPx = (hasMacInset: boolean) => (hasMacInset ? MAC_TRAFFIC_LIGHT_INSET_PX : WINDOW_EDGE_PX)

interface TitleBarNavControlsProps {
  hasMacInset: boolean
  isOverlay: boolean
  onToggleSidebar: (() => void) | undefined
}

/**
 * The buttons in the top left corner of the window: for the sidebar, and for going back and forward. They stay in place
 * when the sidebar opens or closes under them.
 */
export function TitleBarNavControls({ hasMacInset, isOverlay, onToggleSidebar }: TitleBarNavControlsProps) {
  const isLocked = useAppStore((store) => store.appState === 'APP_LOCKED')
  return (
    <div
      style={{ paddingLeft: leftInsetPx(hasMacInset) }}
      className={cn('fixed top-0 left-0 z-30 flex items-center gap-0.5 max-lg:hidden', isOverlay ? 'h-7' : 'h-bar')}
    >
      {onToggleSidebar && (
        <TitleBarIconButton label="Toggle sidebar" shortcut={shortcutLabel('S')} onClick={onToggleSidebar}>
          <PanelLeft />
        </TitleBarIconButton>
      )}
      {!isLocked && <HistoryButtons />}
    </div>
  )
}

const HistoryButtons = memo(function HistoryButtons() {
  const { history } = useRouter()
  useLocation() // Renders the buttons again after each navigation, because they may have to be enabled or disabled.
  return (
    <>
      <TitleBarIconButton label="Go back" disabled={!history.canGoBack()} onClick={() => history.back()}>
        <ArrowLeft />
      </TitleBarIconButton>
      <TitleBarIconButton label="Go forward" disabled={!canGoForward()} onClick={() => history.forward()}>
        <ArrowRight />
      </TitleBarIconButton>
    </>
  )
})

/** Asks the browser whether the user can go forward, because the router doesn't know this. */
const canGoForward = () => globalThis.navigation?.canGoForward ?? true

/**
 * Empty space for the buttons in the top left corner of the window, which would otherwise cover the breadcrumb. An open
 * sidebar makes enough space by itself.
 */
export function TitleBarNavSpacer({ hasMacInset, isSidebarOpen }: { hasMacInset: boolean; isSidebarOpen: boolean }) {
  return (
    <div
      style={{ width: isSidebarOpen ? 0 : leftInsetPx(hasMacInset) + TITLE_BAR_NAV_WIDTH_PX }}
      className="shrink-0 transition-[width] duration-(--time-move) max-lg:hidden"
    />
  )
}
