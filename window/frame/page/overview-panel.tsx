/**
 * The overview panel on the right side of a day or a chat, and the components for its contents. For example, it lists
 * the sources that were used in a chat.
 */

import {
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { Sheet, SheetContent, SheetDescription, SheetTitle } from '../../ui/sheet.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { useDetailPeekNavigation } from '../peek/peek-navigation.tsx'
import { useStoredFlag } from '../stored-flag.ts'

/** Width that a page leaves free on its right side while the panel floats there. */
export const OVERVIEW_PANEL_WIDTH_REM = 17
/** Minimum width of a page on which the panel can float beside the text. */
export const OVERVIEW_DESKTOP_MIN_WIDTH_REM = 73

export interface OverviewPanelState {
  /** Ref for the page's outer element. Its width decides whether the panel can float beside the text. */
  containerRef: RefObject<HTMLDivElement | null>
  isOpen: boolean
  /** Whether the page is wide enough to show the panel beside the text. */
  isDesktop: boolean
  onOpenChange: (isOpen: boolean) => void
}

/**
 * Tracks whether the panel is open, and whether the page is wide enough to show it beside the text. `localStorage`
 * keeps the open state under `storageKey` for the next start.
 */
export function useOverviewPanelState(storageKey = 'journal.dayOverviewOpen'): OverviewPanelState {
  const containerRef = useRef<HTMLDivElement>(null)
  const [isOpen, onOpenChange] = useStoredFlag(storageKey, false)
  const [isDesktop, setDesktop] = useState(false)

  useLayoutEffect(() => {
    const container = containerRef.current
    if (!container) return
    const measure = () => {
      const pixelsPerRem = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16
      setDesktop(container.clientWidth >= OVERVIEW_DESKTOP_MIN_WIDTH_REM * pixelsPerRem)
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(container)
    return () => observer.disconnect()
  }, [])

  return { containerRef, isOpen, isDesktop, onOpenChange }
}

interface OverviewPanelProps {
  id: string
  title: string
  description: string
  /** Whether the panel floats beside the text. If not, it slides over the page as a sheet. */
  isDesktop: boolean
  onClose: () => void
  children: ReactNode
}

export function OverviewPanel({ id, title, description, isDesktop, onClose, children }: OverviewPanelProps) {
  if (isDesktop) {
    return (
      <FloatingPanel id={id} title={title} onClose={onClose}>
        {children}
      </FloatingPanel>
    )
  }
  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent id={id} side="right" showCloseButton={false} className="max-w-64">
        <SheetTitle className="sr-only">{title}</SheetTitle>
        <SheetDescription className="sr-only">{description}</SheetDescription>
        {children}
      </SheetContent>
    </Sheet>
  )
}

const OPEN_DIALOG_OR_MENU = '[role=dialog], [role=alertdialog], [role=menu], [role=listbox]'

function FloatingPanel({ id, title, onClose, children }: Omit<OverviewPanelProps, 'isDesktop' | 'description'>) {
  const { activePeek } = useDetailPeekNavigation()
  const closeOnEscape = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    const isCovered = document.querySelector(OPEN_DIALOG_OR_MENU) !== null
    if (!isCovered) onClose()
  })
  useEffect(() => {
    if (activePeek) return
    const handleKeyDown = (event: KeyboardEvent) => closeOnEscape(event)
    document.addEventListener('keydown', handleKeyDown)
    return () => document.removeEventListener('keydown', handleKeyDown)
  }, [activePeek])

  return (
    <aside
      id={id}
      aria-label={title}
      className="absolute top-4 right-4 z-10 flex max-h-[calc(100%-2rem)] w-64 animate-open flex-col gap-5 overflow-y-auto rounded-card bg-raised p-4 text-ui shadow-float"
    >
      {children}
    </aside>
  )
}

export function OverviewSection({ title, count, children }: { title: string; count: number; children: ReactNode }) {
  const titleId = useId()
  return (
    <section aria-labelledby={titleId}>
      <div className="flex items-baseline justify-between pb-1 text-note text-ink-faint">
        <h2 id={titleId} className="font-medium">
          {title}
        </h2>
        <span className="tabular-nums">{count}</span>
      </div>
      <ul className="-mx-2">{children}</ul>
    </section>
  )
}

interface OverviewItemProps {
  children: ReactNode
  /** Accessible name, if it should differ from the visible text. */
  label?: string
  onClick: () => void
}

export function OverviewItem({ children, label, onClick }: OverviewItemProps) {
  return (
    <li>
      <button
        type="button"
        aria-label={label}
        onClick={onClick}
        className="w-full rounded-control px-2 py-1.5 text-left text-ink-soft wrap-anywhere transition-colors hover:bg-hover hover:text-ink"
      >
        <bdi className="block">{children}</bdi>
      </button>
    </li>
  )
}

interface OverviewLoadStateProps {
  /** What is being loaded, as a plural noun such as "moments". */
  label: string
  pending: boolean
  error: boolean
  retry: () => void
}

export function OverviewLoadState({ label, pending, error, retry }: OverviewLoadStateProps) {
  if (!pending && !error) return null
  return (
    <div
      role={error ? 'alert' : 'status'}
      className={cn('flex min-h-7 items-center gap-2 text-label text-ink-soft', pending && 'appear-late')}
    >
      {pending && <Spinner role="presentation" aria-hidden />}
      <span className="flex-1">{pending ? `Loading ${label}…` : `Couldn’t load ${label}.`}</span>
      {error && (
        <Button variant="ghost" size="sm" onClick={retry}>
          Retry
        </Button>
      )}
    </div>
  )
}
