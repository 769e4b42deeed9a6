import { PreviewCard } from '@base-ui/react/preview-card'
import { createContext, useContext } from 'react'
import { resolveAsChild, type Styled, type WithAsChild } from './as-child.ts'
import { cn } from './cn.ts'
import type { Placement } from './placement.ts'

interface Delays {
  /** Milliseconds until the card opens, after the pointer has reached the trigger. */
  openDelay?: number
  /** Milliseconds until the card closes, after the pointer has left. */
  closeDelay?: number
}

const DelayContext = createContext<Delays>({})

export function HoverCard({ openDelay, closeDelay, ...props }: PreviewCard.Root.Props & Delays) {
  return (
    <DelayContext value={{ openDelay, closeDelay }}>
      <PreviewCard.Root {...props} />
    </DelayContext>
  )
}

export function HoverCardTrigger(props: WithAsChild<PreviewCard.Trigger.Props>) {
  const { openDelay = 120, closeDelay = 80 } = useContext(DelayContext)
  return (
    <PreviewCard.Trigger
      data-slot="hover-card-trigger"
      delay={openDelay}
      closeDelay={closeDelay}
      {...resolveAsChild(props)}
    />
  )
}

export function HoverCardContent({
  side = 'bottom',
  align = 'center',
  sideOffset = 10,
  alignOffset,
  anchor,
  container,
  className,
  ...props
}: Styled<PreviewCard.Popup.Props> & Placement) {
  return (
    <PreviewCard.Portal container={container}>
      <PreviewCard.Positioner {...{ side, align, sideOffset, alignOffset, anchor }} className="isolate z-50">
        <PreviewCard.Popup
          data-slot="hover-card-content"
          className={cn(
            'w-72 max-w-(--available-width) origin-(--transform-origin) animate-open rounded-card bg-raised p-4 text-ui text-ink shadow-float outline-none',
            className,
          )}
          {...props}
        />
      </PreviewCard.Positioner>
    </PreviewCard.Portal>
  )
}
