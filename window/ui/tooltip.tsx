import { Tooltip as BaseTooltip } from '@base-ui/react/tooltip'
import { resolveAsChild, type Styled, type WithAsChild } from './as-child.ts'
import { cn } from './cn.ts'
import type { Placement } from './placement.ts'

/** All tooltips inside this component share their delay: once one is open, the others open immediately. */
export const TooltipProvider = BaseTooltip.Provider
export const Tooltip = BaseTooltip.Root

export function TooltipTrigger(props: WithAsChild<BaseTooltip.Trigger.Props>) {
  return <BaseTooltip.Trigger data-slot="tooltip-trigger" {...resolveAsChild(props)} />
}

export function TooltipContent({
  side = 'top',
  align = 'center',
  sideOffset = 8,
  alignOffset,
  anchor,
  container,
  className,
  ...props
}: Styled<BaseTooltip.Popup.Props> & Placement) {
  return (
    <BaseTooltip.Portal container={container}>
      <BaseTooltip.Positioner
        {...{ side, align, sideOffset, alignOffset, anchor }}
        className="pointer-events-none isolate z-50"
      >
        <BaseTooltip.Popup
          data-slot="tooltip-content"
          className={cn(
            'flex max-w-72 items-center gap-2 rounded-control bg-ink px-2.5 py-1.5 text-label text-page shadow-control animate-open data-instant:animate-none',
            '[&_[data-slot=kbd]]:text-current [&_[data-slot=kbd]]:opacity-70',
            className,
          )}
          {...props}
        />
      </BaseTooltip.Positioner>
    </BaseTooltip.Portal>
  )
}
