import type { ComponentProps as KitProps } from '@blocknote/react'
import { type ReactNode, useEffect, useRef } from 'react'
import { cn } from '../../ui/cn.ts'
import { dropdownMenuItemBaseClassName, dropdownMenuLabelClassName } from '../../ui/dropdown-menu.tsx'
import { Kbd } from '../../ui/kbd.tsx'
import { Skeleton } from '../../ui/skeleton.tsx'

// Menus with suggestions that open while the user types. BlockNote positions them and keeps the focus in the text. It
// puts each menu into an element that is as high as the free space beside the cursor, and `editor.css` makes the menu
// scroll within this element.

type ListProps = KitProps['SuggestionMenu']
type GridProps = KitProps['GridSuggestionMenu']

const panel = 'max-h-80 min-h-0 overflow-y-auto rounded-card bg-raised p-1 font-ui text-ink shadow-float'

export function EditorSuggestionMenu({ id, children }: ListProps['Root']) {
  return (
    <EditorMenuPanel id={id} label="Suggestions">
      {children}
    </EditorMenuPanel>
  )
}

interface PanelProps {
  /** Id of the menu's element. The text field in which the user types refers to it in `aria-controls`. */
  id?: string
  label: string
  busy?: boolean
  className?: string
  children: ReactNode
}

export function EditorMenuPanel({ id = 'bn-suggestion-menu', label, busy, className, children }: PanelProps) {
  return (
    <div
      id={id}
      role="listbox"
      aria-label={label}
      aria-busy={busy}
      data-slot="editor-menu"
      className={cn(panel, 'w-96 min-w-64 max-w-[min(24rem,calc(100vw-1.25rem))]', className)}
    >
      {children}
    </div>
  )
}

/**
 * Returns the id of a menu item's element. The text field's `aria-activedescendant` contains the id of the selected
 * item.
 */
export const suggestionItemId = (index: number) => `bn-suggestion-menu-item-${index}`

export function EditorSuggestionItem({ id, isSelected, onClick, item }: ListProps['Item']) {
  return (
    <EditorSuggestionOption
      {...{ id, isSelected, onClick }}
      className={cn(dropdownMenuItemBaseClassName, 'aria-selected:bg-hover')}
    >
      {item.icon}
      <span className="shrink-0">{item.title}</span>
      <span className="min-w-0 flex-1 truncate text-label text-ink-faint">{item.size !== 'small' && item.subtext}</span>
      {item.badge && <Kbd>{item.badge}</Kbd>}
    </EditorSuggestionOption>
  )
}

export function EditorSuggestionLabel({ children }: ListProps['Label']) {
  return <div className={dropdownMenuLabelClassName}>{children}</div>
}

export function EditorSuggestionEmpty({ children }: ListProps['EmptyItem']) {
  return <EditorMenuStatus>{children}</EditorMenuStatus>
}

export function EditorSuggestionLoader() {
  return (
    <EditorMenuStatus label="Loading suggestions">
      <Skeleton className="h-4 w-full" />
    </EditorMenuStatus>
  )
}

export function EditorGridMenu({ id, columns, children }: GridProps['Root']) {
  return (
    // A list box, since screen readers may not announce options inside a `grid`.
    <div
      id={id}
      role="listbox"
      aria-label="Suggestions"
      data-slot="editor-menu"
      className={cn(panel, 'grid')}
      style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
    >
      {children}
    </div>
  )
}

export function EditorGridItem({ id, isSelected, onClick, item }: GridProps['Item']) {
  return (
    <EditorSuggestionOption
      {...{ id, isSelected, onClick }}
      className="grid size-8 place-items-center rounded-control text-lead select-none hover:bg-hover aria-selected:bg-press"
    >
      {item.icon}
    </EditorSuggestionOption>
  )
}

export function EditorGridEmpty({ children }: GridProps['EmptyItem']) {
  return <EditorMenuStatus className="col-span-full">{children}</EditorMenuStatus>
}

export function EditorGridLoader() {
  return (
    <EditorMenuStatus label="Loading suggestions" className="col-span-full">
      <Skeleton className="h-4 w-full" />
    </EditorMenuStatus>
  )
}

interface OptionProps {
  id: string
  /** What a screen reader reads instead of the content. */
  label?: string
  isSelected: boolean
  onClick: () => void
  className: string
  children: ReactNode
}

/** An item of a menu. It never takes the focus, which stays in the text. */
export function EditorSuggestionOption({ id, label, isSelected, onClick, className, children }: OptionProps) {
  const option = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isSelected && option.current) scrollMenuToOption(option.current)
  }, [isSelected])
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the focus stays in the text, which handles the keys.
    // biome-ignore lint/a11y/useFocusableInteractive: the same reason.
    <div
      ref={option}
      id={id}
      role="option"
      aria-label={label}
      aria-selected={isSelected}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onClick}
      className={className}
    >
      {children}
    </div>
  )
}

/** Scrolls only the menu. `scrollIntoView` would also scroll the page. */
function scrollMenuToOption(option: HTMLElement): void {
  const menu = option.closest<HTMLElement>('[data-slot=editor-menu]')
  if (!menu) return
  const optionBox = option.getBoundingClientRect()
  const menuBox = menu.getBoundingClientRect()
  const hiddenAbove = Math.max(menuBox.top - optionBox.top, 0)
  const hiddenBelow = Math.max(optionBox.bottom - menuBox.bottom, 0)
  menu.scrollTop += hiddenBelow - hiddenAbove
}

export function EditorMenuStatus({
  label,
  className,
  children,
}: {
  label?: string
  className?: string
  children: ReactNode
}) {
  return (
    <div role="status" aria-label={label} className={cn('px-2.5 py-2 text-label text-ink-faint', className)}>
      {children}
    </div>
  )
}
