import { type KeyboardEvent, type PointerEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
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
  const { root, isWide, width, maximum, resize } = useChatPanelWidth()
  const [isDragging, setDragging] = useState(false)
  const isSplit = chats !== undefined && isWide
  const columnWidth = isWide ? `${width}px` : '50%'

  return (
    <div
      ref={root}
      data-still={isDragging || undefined}
      className="group/split @container/journal relative flex h-full flex-col"
      style={{ '--chats': chats ? columnWidth : '0px' } as React.CSSProperties}
    >
      <TitleBar {...titleBar} chatTabs={chats} />
      <div className="min-h-0 flex-1 pt-(--notice-room)">{children}</div>
      {isSplit && <ResizeHandle {...{ width, maximum, resize, setDragging }} panelId={chats.panelId} layout={root} />}
    </div>
  )
}

/**
 * Calculates the width of the chat panel. While the window is too narrow for the width that the user has chosen, the
 * panel is narrower. It gets the chosen width again when there is enough space.
 */
function useChatPanelWidth() {
  const root = useRef<HTMLDivElement>(null)
  const [chosenWidth, setChosenWidth] = useState(DEFAULT_CHAT_PANEL_WIDTH)
  const [layout, setLayout] = useState({ width: 0, isWide: false })

  useLayoutEffect(() => {
    const element = root.current
    if (!element) return
    const measure = () => {
      const rem = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16
      const width = element.clientWidth
      setLayout((now) => (now.width === width ? now : { width, isWide: width >= SPLIT_MIN_WIDTH_REM * rem }))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  const maximum = Math.max(CHAT_PANEL_MIN_WIDTH, layout.width - JOURNAL_MAIN_MIN_WIDTH)
  return {
    root,
    isWide: layout.isWide,
    maximum,
    width: Math.min(chosenWidth, maximum),
    resize: (width: number) => setChosenWidth(Math.round(Math.max(CHAT_PANEL_MIN_WIDTH, Math.min(width, maximum)))),
  }
}

interface ResizeHandleProps {
  panelId: string
  layout: React.RefObject<HTMLElement | null>
  width: number
  maximum: number
  resize: (width: number) => void
  setDragging: (isDragging: boolean) => void
}

function ResizeHandle({ panelId, layout, width, maximum, resize, setDragging }: ResizeHandleProps) {
  const dragStart = useRef<{ x: number; width: number }>(undefined)

  const startDrag = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || dragStart.current || !layout.current) return
    const { left, width: thickness } = event.currentTarget.getBoundingClientRect()
    dragStart.current = { x: event.clientX, width: layout.current.getBoundingClientRect().right - left - thickness / 2 }
    event.currentTarget.setPointerCapture(event.pointerId)
    setDragging(true)
    resize(dragStart.current.width)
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
      aria-valuemax={maximum}
      aria-valuenow={width}
      aria-valuetext={`${width} pixels`}
      style={noDragStyle}
      onPointerDown={startDrag}
      onPointerMove={({ clientX }) =>
        dragStart.current && resize(dragStart.current.width + dragStart.current.x - clientX)
      }
      onLostPointerCapture={endDrag}
      onKeyDown={resizeByKey}
      className="absolute inset-y-0 right-(--chats) z-20 w-2 translate-x-1/2 cursor-col-resize touch-none rounded-mark transition-colors hover:bg-hover"
    />
  )
}
