import { cn } from './cn.ts'

/**
 * A drawing of an on/off switch. Screen readers ignore the drawing, so the control around it must tell them whether the
 * switch is on.
 */
export function SwitchIndicator({ on }: { on: boolean }) {
  return (
    <span
      data-slot="switch-mark"
      aria-hidden
      className={cn(
        'flex h-[1.125rem] w-8 shrink-0 items-center rounded-full p-0.5 transition-colors forced-color-adjust-none',
        on ? 'bg-pen' : 'bg-ink-ghost',
      )}
    >
      <i
        className={cn(
          'size-3.5 rounded-full bg-raised transition-transform duration-(--time-open)',
          on && 'translate-x-3.5 dark:bg-on-pen',
        )}
      />
    </span>
  )
}
