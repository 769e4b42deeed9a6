import { Toggle as BaseToggle } from '@base-ui/react/toggle'
import { type ButtonSize, buttonVariants } from './button.tsx'
import { type Composed, composedTrigger } from './compose.ts'

interface ToggleLook {
  variant?: 'default' | 'outline'
  size?: ButtonSize
}

export function Toggle({
  variant = 'default',
  size = 'default',
  className,
  ...props
}: Composed<BaseToggle.Props<string>> & ToggleLook) {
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
      {...composedTrigger(props)}
    />
  )
}
