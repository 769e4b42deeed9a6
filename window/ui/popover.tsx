import { Popover as BasePopover } from '@base-ui/react/popover'
import { type ComponentProps, type CSSProperties, useEffect, useState } from 'react'
import { cn } from './cn.ts'
import { type Composed, composedTrigger, type Styled } from './compose.ts'
import type { Placement } from './placement.ts'

export const Popover = BasePopover.Root

export function PopoverTrigger(props: Composed<BasePopover.Trigger.Props>) {
  return <BasePopover.Trigger data-slot="popover-trigger" {...composedTrigger(props)} />
}

export function PopoverClose(props: Composed<BasePopover.Close.Props>) {
  return <BasePopover.Close data-slot="popover-close" {...composedTrigger(props)} />
}

const surface = 'w-72 rounded-card bg-raised p-4 text-ui text-ink shadow-float outline-none'

/** The bare panel, for popups that something else places. */
export function PopoverSurface({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="popover-surface" className={cn(surface, className)} {...props} />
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
          className={cn(surface, 'max-w-(--available-width) origin-(--transform-origin) animate-open', className)}
          {...props}
        />
      </BasePopover.Positioner>
    </BasePopover.Portal>
  )
}

/** Lets the popover point at an element that is no trigger, such as a link in a text, and follow it. */
export function PopoverAnchor({ virtualRef }: { virtualRef: { readonly current: Element | null } }) {
  const box = useBox(virtualRef.current)
  return (
    <BasePopover.Trigger
      data-slot="popover-anchor"
      nativeButton={false}
      render={<span />}
      tabIndex={-1}
      aria-hidden
      className="pointer-events-none invisible fixed"
      style={box}
    />
  )
}

const nowhere: CSSProperties = { left: 0, top: 0, width: 0, height: 0 }

function useBox(element: Element | null): CSSProperties {
  const [box, setBox] = useState(nowhere)
  useEffect(() => {
    if (!element) return setBox(nowhere)
    const read = () => {
      const { left, top, width, height } = element.getBoundingClientRect()
      setBox({ left, top, width, height })
    }
    read()
    const sizes = new ResizeObserver(read)
    sizes.observe(element)
    document.addEventListener('scroll', read, { capture: true, passive: true })
    window.addEventListener('resize', read)
    return () => {
      sizes.disconnect()
      document.removeEventListener('scroll', read, { capture: true })
      window.removeEventListener('resize', read)
    }
  }, [element])
  return box
}
