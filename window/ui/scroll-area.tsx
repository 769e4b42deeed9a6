import { ScrollArea as BaseScrollArea } from '@base-ui/react/scroll-area'
import { cn } from './cn.ts'
import type { Styled } from './compose.ts'

export function ScrollArea({ className, children, ...props }: Styled<BaseScrollArea.Root.Props>) {
  return (
    <BaseScrollArea.Root data-slot="scroll-area" className={cn('relative min-h-0', className)} {...props}>
      <BaseScrollArea.Viewport
        data-slot="scroll-area-viewport"
        className="size-full overscroll-contain rounded-[inherit] -outline-offset-2"
      >
        {children}
      </BaseScrollArea.Viewport>
      <ScrollBar />
    </BaseScrollArea.Root>
  )
}

export function ScrollBar({ className, ...props }: Styled<BaseScrollArea.Scrollbar.Props>) {
  return (
    <BaseScrollArea.Scrollbar
      data-slot="scroll-area-scrollbar"
      className={cn(
        'flex touch-none p-0.5 opacity-0 transition-opacity select-none data-hovering:opacity-100 data-scrolling:opacity-100 data-[orientation=horizontal]:h-2 data-[orientation=horizontal]:flex-col data-[orientation=vertical]:w-2',
        className,
      )}
      {...props}
    >
      <BaseScrollArea.Thumb data-slot="scroll-area-thumb" className="flex-1 rounded-full bg-ink-ghost" />
    </BaseScrollArea.Scrollbar>
  )
}
