/*
 * Renders a scrolling region with a styled scroll bar. `ScrollArea` puts its children into a
 * viewport, which is the element that scrolls, and adds one `ScrollBar` next to it. `className`
 * and the other props go to the root, so code that reads or sets the scroll position needs
 * `viewportRef`.
 */
import { ScrollArea as BaseScrollArea } from '@base-ui/react/scroll-area'
import type { Ref } from 'react'
import type { Styled } from './as-child.ts'
import { cn } from './cn.ts'

interface Viewport {
  /** A ref to the element that scrolls. */
  viewportRef?: Ref<HTMLDivElement> | undefined
  viewportClassName?: string | undefined
}

export function ScrollArea({
  viewportRef,
  viewportClassName,
  className,
  children,
  ...props
}: Styled<BaseScrollArea.Root.Props> & Viewport) {
  return (
    <BaseScrollArea.Root data-slot="scroll-area" className={cn('relative min-h-0', className)} {...props}>
      <BaseScrollArea.Viewport
        ref={viewportRef}
        data-slot="scroll-area-viewport"
        className={cn('size-full overscroll-contain rounded-[inherit] -outline-offset-2', viewportClassName)}
      >
        {children}
      </BaseScrollArea.Viewport>
      <ScrollBar />
    </BaseScrollArea.Root>
  )
}

/**
 * `ScrollArea` passes no orientation, so its bar is vertical, the default of Base UI. The classes
 * also support a horizontal one. The bar is transparent until the area is hovered or scrolled.
 */
export function ScrollBar({ className, ...props }: Styled<BaseScrollArea.Scrollbar.Props>) {
  return (
    <BaseScrollArea.Scrollbar
      data-slot="scroll-area-scrollbar"
      className={cn(
        // `overflow-hidden` is needed because the thumb is too long for a moment when the content grows. Without this
        // class, the surrounding page would scroll.
        'flex touch-none overflow-hidden p-0.5 opacity-0 transition-opacity select-none data-hovering:opacity-100 data-scrolling:opacity-100 data-[orientation=horizontal]:h-2 data-[orientation=horizontal]:flex-col data-[orientation=vertical]:w-2',
        className,
      )}
      {...props}
    >
      <BaseScrollArea.Thumb data-slot="scroll-area-thumb" className="flex-1 rounded-full bg-ink-ghost" />
    </BaseScrollArea.Scrollbar>
  )
}
