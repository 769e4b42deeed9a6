/*
 * Wraps the Base UI popover in the look of the app, and can also place it beside an element that
 * isn't its trigger. `PopoverContent` renders the popup in a portal and gives the placement
 * options to the positioner. `PopoverAnchor` renders an invisible trigger, which `useElementRect`
 * keeps exactly over the given element.
 */
import { Popover as BasePopover } from '@base-ui/react/popover'
import { type ComponentProps, type CSSProperties, useEffect, useState } from 'react'
import { resolveTriggerProps, type Styled, type WithAsChild } from './as-child.ts'
import { cn } from './cn.ts'
import type { Placement } from './placement.ts'

export const Popover = BasePopover.Root

export function PopoverTrigger(props: WithAsChild<BasePopover.Trigger.Props>) {
  return <BasePopover.Trigger data-slot="popover-trigger" {...resolveTriggerProps(props)} />
}

export function PopoverClose(props: WithAsChild<BasePopover.Close.Props>) {
  return <BasePopover.Close data-slot="popover-close" {...resolveTriggerProps(props)} />
}

const surfaceClassName = 'w-72 rounded-card bg-raised p-4 text-ui text-ink shadow-float outline-none'

/** Only the panel of a popover. Use it for popups that another library opens and positions. */
export function PopoverSurface({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="popover-surface" className={cn(surfaceClassName, className)} {...props} />
}

export function PopoverContent({
  side = 'bottom',
  align = 'center',
  sideOffset = 4,
  alignOffset,
  anchor,
  container,
  className,
  ...props
}: Styled<BasePopover.Popup.Props> & Placement) {
  return (
    <BasePopover.Portal container={container}>
      <BasePopover.Positioner {...{ side, align, sideOffset, alignOffset, anchor }} className="isolate z-50">
        <BasePopover.Popup
          data-slot="popover-content"
          className={cn(
            surfaceClassName,
            'max-w-(--available-width) origin-(--transform-origin) animate-open',
            className,
          )}
          {...props}
        />
      </BasePopover.Positioner>
    </BasePopover.Portal>
  )
}

/** Positions the popover beside any element, such as a link in a text, and follows it when it moves. */
export function PopoverAnchor({ virtualRef }: { virtualRef: { readonly current: Element | null } }) {
  // The ref is read while rendering, so a new element is noticed only when this component renders
  // again.
  const rect = useElementRect(virtualRef.current)
  return (
    <BasePopover.Trigger
      data-slot="popover-anchor"
      nativeButton={false}
      render={<span />}
      tabIndex={-1}
      aria-hidden
      className="pointer-events-none invisible fixed"
      style={rect}
    />
  )
}

const EMPTY_RECT: CSSProperties = { left: 0, top: 0, width: 0, height: 0 }

/**
 * Measures the element relative to the window, which fits the `fixed` position of the anchor.
 * Without an element, the result is a rectangle of zero size in the top left corner.
 */
function useElementRect(element: Element | null): CSSProperties {
  const [rect, setRect] = useState(EMPTY_RECT)
  useEffect(() => {
    if (!element) return setRect(EMPTY_RECT)
    const updateRect = () => {
      const { left, top, width, height } = element.getBoundingClientRect()
      setRect({ left, top, width, height })
    }
    updateRect()
    const resizeObserver = new ResizeObserver(updateRect)
    resizeObserver.observe(element)
    // Scroll events of inner elements don't bubble. The capture phase catches them too, so the
    // anchor also follows when only a part of the page scrolls.
    document.addEventListener('scroll', updateRect, { capture: true, passive: true })
    window.addEventListener('resize', updateRect)
    return () => {
      resizeObserver.disconnect()
      // `capture` must match the value used when the listener was added, or the listener would
      // stay.
      document.removeEventListener('scroll', updateRect, { capture: true })
      window.removeEventListener('resize', updateRect)
    }
  }, [element])
  return rect
}
