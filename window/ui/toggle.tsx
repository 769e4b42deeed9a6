import { Toggle as BaseToggle } from '@base-ui/react/toggle'
import { resolveTriggerProps, type WithAsChild } from './as-child.ts'
import { type ButtonSize, buttonVariants } from './button.tsx'

interface ToggleLook {
  variant?: 'default' | 'outline'
  size?: ButtonSize
}

export function Toggle({
  variant = 'default',
  size = 'default',
  className,
  ...props
}: WithAsChild<BaseToggle.Props<string>> & ToggleLook) {
  return (
    <BaseToggle
      data-slot="toggle"
      data-variant={variant}
      data-size={size}
      className={buttonVariants({
        variant: variant === 'outline' ? 'outline' : 'ghost',
        size,
        className: `data-pressed:bg-pen-wash data-pressed:text-link ${className ?? ''}`,
      })}
      {...resolveTriggerProps(props)}
    />
  )
}
