import { useLocation, useRouter } from '@tanstack/react-router'
import { ArrowLeft, ArrowRight, PanelLeft } from 'lucide-react'
import { memo } from 'react'
import { useAppStore } from '../../state/app-store.ts'
import { cn } from '../../ui/cn.ts'
import { shortcutLabel } from '../platform.ts'
import { TitleBarIconButton } from './title-bar-icon-button.tsx'

const MAC_TRAFFIC_LIGHT_INSET_PX = 84
const WINDOW_EDGE_PX = 8
/** Three buttons and a little air. */
const TITLE_BAR_NAV_WIDTH_PX = 92

const startOf = (hasMacInset: boolean) => (hasMacInset ? MAC_TRAFFIC_LIGHT_INSET_PX : WINDOW_EDGE_PX)

interface TitleBarNavControlsProps {
  hasMacInset: boolean
  isOverlay: boolean
  onToggleSidebar: (() => void) | undefined
}

/** They keep their place at the window's corner, whether the sidebar is open under them or not. */
export function TitleBarNavControls({ hasMacInset, isOverlay, onToggleSidebar }: TitleBarNavControlsProps) {
  const isLocked = useAppStore((store) => store.appState === 'APP_LOCKED')
  return (
    <div
      style={{ paddingLeft: startOf(hasMacInset) }}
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
  useLocation() // Each step changes what lies before and behind it.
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

/** The router only knows how far it came, not whether the way leads on. */
const canGoForward = () => globalThis.navigation?.canGoForward ?? true

/** Keeps the breadcrumb clear of the controls while no sidebar lies under them. */
export function TitleBarNavSpacer({ hasMacInset, isSidebarOpen }: { hasMacInset: boolean; isSidebarOpen: boolean }) {
  return (
    <div
      style={{ width: isSidebarOpen ? 0 : startOf(hasMacInset) + TITLE_BAR_NAV_WIDTH_PX }}
      className="shrink-0 transition-[width] duration-(--time-move) max-lg:hidden"
    />
  )
}
