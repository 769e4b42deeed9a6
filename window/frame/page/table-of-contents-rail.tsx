import { useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../ui/cn.ts'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '../../ui/hover-card.tsx'

export interface OutlineItem {
  id: string
  label: string
  /** Accessible name. Defaults to "Go to", followed by the label. */
  ariaLabel?: string
}

interface TableOfContentsRailProps {
  items: OutlineItem[]
  activeItemId: string | undefined
  onSelect: (id: string) => void
  ariaLabel: string
  className?: string
  railClassName?: string
}

/**
 * Scrolls the list until the button is visible. Don't use `scrollIntoView`: it would also scroll the page, which may
 * still be scrolling to the section that the user has just chosen.
 */
function scrollListToButton(button: HTMLElement | null): void {
  const list = button?.closest<HTMLElement>('[data-slot=outline-list]')
  if (!button || !list) return
  const buttonBox = button.getBoundingClientRect()
  const listBox = list.getBoundingClientRect()
  const hiddenAbove = Math.max(0, listBox.top - buttonBox.top)
  const hiddenBelow = Math.max(0, buttonBox.bottom - listBox.bottom)
  const scale = listBox.height / list.offsetHeight || 1 // the list is drawn smaller during its opening animation
  list.scrollTop += (hiddenBelow - hiddenAbove) / scale
}

/**
 * A column of dashes beside a long page, one for each section. Pointing at the dashes opens a list with the names of
 * the sections.
 */
export function TableOfContentsRail({
  items,
  activeItemId,
  onSelect,
  ariaLabel,
  className,
  railClassName,
}: TableOfContentsRailProps) {
  const [isOpen, setOpen] = useState(false)
  const [pointedId, setPointedId] = useState<string>()
  const rail = useRef<HTMLElement>(null)
  // The list shows a dash for each section. Scroll it so that the dash of the current section stays visible when items
  // are added. In a long conversation, older messages are added at the top and would push that dash out of view.
  useLayoutEffect(() => {
    const activeButton = rail.current?.querySelector<HTMLElement>('[aria-current]')
    if (items.length > 0 && activeButton) scrollListToButton(activeButton)
  }, [items.length])
  if (items.length === 0) return null

  const buttonProps = ({ id, label, ariaLabel }: OutlineItem) => ({
    type: 'button' as const,
    'aria-label': ariaLabel ?? `Go to ${label}`,
    'aria-current': id === activeItemId ? ('location' as const) : undefined,
    ref: id === activeItemId ? scrollListToButton : undefined,
    onClick: () => onSelect(id),
    onPointerEnter: () => setPointedId(id),
  })

  return (
    <nav ref={rail} aria-label={ariaLabel} className={className}>
      <HoverCard
        open={isOpen}
        onOpenChange={(open) => {
          setOpen(open)
          if (!open) setPointedId(undefined)
        }}
        openDelay={100}
        closeDelay={120}
      >
        <HoverCardTrigger asChild>
          <div
            data-slot="outline-list"
            className={cn(
              'flex max-h-[60vh] w-8 flex-col overflow-y-auto transition-opacity [scrollbar-width:none]',
              isOpen && 'opacity-0',
              railClassName,
            )}
          >
            {items.map((item) => (
              <button
                key={item.id}
                {...buttonProps(item)}
                onFocus={() => setPointedId(item.id)}
                className="group grid h-4 w-8 shrink-0 place-items-center rounded-mark -outline-offset-2"
              >
                <span
                  className={cn(
                    'h-0.5 w-3.5 rounded-full transition-colors',
                    item.id === activeItemId ? 'bg-link' : 'bg-ink-ghost group-hover:bg-ink-soft',
                  )}
                />
              </button>
            ))}
          </div>
        </HoverCardTrigger>
        <HoverCardContent side="right" sideOffset={-32} className="w-80 max-w-[calc(100vw-4rem)] p-1">
          <ol data-slot="outline-list" className="max-h-[60vh] overflow-y-auto">
            {items.map((item) => (
              <li key={item.id}>
                <button
                  {...buttonProps(item)}
                  title={item.label}
                  dir="auto"
                  onPointerLeave={() => setPointedId(undefined)}
                  className={cn(
                    'block w-full truncate rounded-control px-2.5 py-1.5 text-left text-ui -outline-offset-2',
                    item.id === activeItemId ? 'text-link' : 'text-ink-soft',
                    item.id === pointedId && 'bg-hover',
                  )}
                >
                  {item.label}
                </button>
              </li>
            ))}
          </ol>
        </HoverCardContent>
      </HoverCard>
    </nav>
  )
}
