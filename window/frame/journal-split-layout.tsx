import {
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { TitleBar } from './title-bar/title-bar.tsx'
import { useTitleBarChatsSlot } from './title-bar/title-bar-slots.tsx'
import { noDragStyle } from './title-bar/window-drag.ts'

const DEFAULT_CHAT_PANEL_WIDTH = 420
const CHAT_PANEL_MIN_WIDTH = 360
const JOURNAL_MAIN_MIN_WIDTH = 400
const CHAT_PANEL_KEY_STEP = 24
/**
 * In a layout that is narrower than this, the chats cover the day instead of being beside it. The class names of
 * `EntryPage` contain the same width.
 */
const SPLIT_MIN_WIDTH_REM = 50

interface JournalSplitLayoutProps {
  isSidebarOpen: boolean
  onToggleSidebar: () => void
  /** The page of the day. Its CSS can read the width of the chat panel from `--chats`. */
  children: ReactNode
}

/** Shows a day and the chats beside it. The user can drag the line between them. */
export function JournalSplitLayout({ children, ...titleBar }: JournalSplitLayoutProps) {
  const chats = useTitleBarChatsSlot()
  const { layoutRef, isWide, width, maxWidth, resize } = useChatPanelWidth()
  const [isDragging, setDragging] = useState(false)
  const isSplit = chats !== undefined && isWide
  const columnWidth = isWide ? `${width}px` : '50%'

  return (
    <div
      ref={layoutRef}
      data-still={isDragging || undefined}
      className="group/split @container/journal relative flex h-full flex-col"
      style={{ '--chats': chats ? columnWidth : '0px' } as CSSProperties}
    >
      <TitleBar {...titleBar} chatTabs={chats} />
      <div className="min-h-0 flex-1 pt-(--notice-room)">{children}</div>
      {isSplit && <ResizeHandle {...{ layoutRef, width, maxWidth, resize, setDragging }} panelId={chats.panelId} />}
    </div>
  )
}

/**
 * Calculates the width of the chat panel. While the window is too narrow for the width that the user has chosen, the
 * panel is narrower. It gets the chosen width again when there is enough space.
 */
function useChatPanelWidth() {
  const layoutRef = useRef<HTMLDivElement>(null)
  const { layoutWidth, isWide } = useLayoutWidth(layoutRef)
  const [chosenWidth, setChosenWidth] = useState(DEFAULT_CHAT_PANEL_WIDTH)

  const maxWidth = Math.max(CHAT_PANEL_MIN_WIDTH, layoutWidth - JOURNAL_MAIN_MIN_WIDTH)
  const resize = (width: number) => {
    const allowedWidth = Math.max(CHAT_PANEL_MIN_WIDTH, Math.min(width, maxWidth))
    setChosenWidth(Math.round(allowedWidth))
  }
  return { layoutRef, isWide, width: Math.min(chosenWidth, maxWidth), maxWidth, resize }
}

/** Measures the layout. `isWide` tells whether there is enough space for the chats beside the day. */
function useLayoutWidth(layoutRef: RefObject<HTMLElement | null>) {
  const [layout, setLayout] = useState({ layoutWidth: 0, isWide: false })

  useLayoutEffect(() => {
    const element = layoutRef.current
    if (!element) return
    const measure = () => {
      const layoutWidth = element.clientWidth
      const pixelsPerRem = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16
      const isWide = layoutWidth >= SPLIT_MIN_WIDTH_REM * pixelsPerRem
      setLayout((previous) => (previous.layoutWidth === layoutWidth ? previous : { layoutWidth, isWide }))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [layoutRef])

  return layout
}

interface ResizeHandleProps {
  panelId: string
  layoutRef: RefObject<HTMLElement | null>
  width: number
  maxWidth: number
  resize: (width: number) => void
  setDragging: (isDragging: boolean) => void
}

/** The line between the day and the chats, which the user can move by mouse or with the arrow keys. */
function ResizeHandle({ panelId, layoutRef, width, maxWidth, resize, setDragging }: ResizeHandleProps) {
  const dragStart = useRef<{ x: number; width: number }>(undefined)

  const startDrag = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || dragStart.current || !layoutRef.current) return
    const handle = event.currentTarget.getBoundingClientRect()
    const handleCentre = handle.left + handle.width / 2
    const panelWidth = layoutRef.current.getBoundingClientRect().right - handleCentre
    dragStart.current = { x: event.clientX, width: panelWidth }
    event.currentTarget.setPointerCapture(event.pointerId)
    setDragging(true)
    resize(panelWidth)
  }
  const drag = (event: PointerEvent) => {
    if (!dragStart.current) return
    const movedLeftBy = dragStart.current.x - event.clientX
    resize(dragStart.current.width + movedLeftBy)
  }
  const endDrag = () => {
    dragStart.current = undefined
    setDragging(false)
  }
  const resizeByKey = (event: KeyboardEvent) => {
    const direction = { ArrowLeft: 1, ArrowRight: -1 }[event.key]
    if (!direction) return
    event.preventDefault()
    resize(width + direction * CHAT_PANEL_KEY_STEP)
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: an <hr> is a line that the user can't move.
    <div
      role="separator"
      tabIndex={0}
      aria-label="Resize chat panel"
      aria-orientation="vertical"
      aria-controls={panelId}
      aria-valuemin={CHAT_PANEL_MIN_WIDTH}
      aria-valuemax={maxWidth}
      aria-valuenow={width}
      aria-valuetext={`${width} pixels`}
      style={noDragStyle}
      onPointerDown={startDrag}
      onPointerMove={drag}
      onLostPointerCapture={endDrag}
      onKeyDown={resizeByKey}
      className="absolute inset-y-0 right-(--chats) z-20 w-2 translate-x-1/2 cursor-col-resize touch-none rounded-mark transition-colors hover:bg-hover"
    />
  )
}
