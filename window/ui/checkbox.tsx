import { Checkbox as BaseCheckbox } from '@base-ui/react/checkbox'
import { Check } from 'lucide-react'
import type { Styled } from './as-child.ts'
import { cn } from './cn.ts'

export function Checkbox({ className, ...props }: Styled<BaseCheckbox.Root.Props>) {
  return (
    <BaseCheckbox.Root
      data-slot="checkbox"
      className={cn(
        'grid size-[1.125rem] shrink-0 place-items-center rounded-[0.3125rem] border border-ink-ghost bg-well text-on-pen transition-colors aria-invalid:border-danger data-checked:border-pen data-checked:bg-pen data-disabled:pointer-events-none data-disabled:opacity-45',
        className,
      )}
      {...props}
    >
      <BaseCheckbox.Indicator data-slot="checkbox-indicator">
        <Check className="size-[13px] stroke-3" />
      </BaseCheckbox.Indicator>
    </BaseCheckbox.Root>
  )
}
