import { Command as BaseCommand } from 'cmdk'
import { Search } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/**
 * A list that is filtered while the user types. `vimBindings` are off, because Control+K and Control+N have other
 * meanings in this program.
 */
export function Command({ className, ...props }: ComponentProps<typeof BaseCommand>) {
  return (
    <BaseCommand
      data-slot="command"
      vimBindings={false}
      className={cn('flex min-h-0 flex-col text-ui text-ink outline-none', className)}
      {...props}
    />
  )
}

const inputs = {
  default: { frame: 'h-10 gap-2.5 border-b border-line px-3.5', icon: '', text: 'text-ui' },
  lg: { frame: 'h-16 gap-3 px-5', icon: 'size-4.5', text: 'text-[1.125rem]' },
}

export function CommandInput({
  size = 'default',
  className,
  ...props
}: Omit<ComponentProps<typeof BaseCommand.Input>, 'size'> & { size?: keyof typeof inputs }) {
  const look = inputs[size]
  return (
    <div data-slot="command-input-wrapper" className={cn('flex shrink-0 items-center', look.frame)}>
      <Search className={cn('text-ink-faint', look.icon)} />
      <BaseCommand.Input
        data-slot="command-input"
        dir="auto"
        className={cn('h-full min-w-0 flex-1 bg-transparent text-left text-ink outline-none', look.text, className)}
        {...props}
      />
    </div>
  )
}

export function CommandList({ className, ...props }: ComponentProps<typeof BaseCommand.List>) {
  return (
    <BaseCommand.List
      data-slot="command-list"
      className={cn('max-h-80 min-h-0 scroll-py-1 overflow-y-auto p-1 outline-none', className)}
      {...props}
    />
  )
}

export function CommandEmpty({ className, ...props }: ComponentProps<typeof BaseCommand.Empty>) {
  return (
    <BaseCommand.Empty
      data-slot="command-empty"
      className={cn('px-2.5 py-6 text-center text-ink-soft', className)}
      {...props}
    />
  )
}

export function CommandGroup({ className, ...props }: ComponentProps<typeof BaseCommand.Group>) {
  return (
    <BaseCommand.Group
      data-slot="command-group"
      className={cn(
        '**:[[cmdk-group-heading]]:px-2.5 **:[[cmdk-group-heading]]:pt-2 **:[[cmdk-group-heading]]:pb-1 **:[[cmdk-group-heading]]:text-note **:[[cmdk-group-heading]]:font-medium **:[[cmdk-group-heading]]:text-ink-faint',
        className,
      )}
      {...props}
    />
  )
}

export function CommandItem({ className, ...props }: ComponentProps<typeof BaseCommand.Item>) {
  return (
    <BaseCommand.Item
      data-slot="command-item"
      className={cn(
        'flex min-h-8 items-center gap-2.5 rounded-control px-2.5 py-1 select-none data-[disabled=true]:pointer-events-none data-[disabled=true]:opacity-45 data-[selected=true]:bg-hover [&_svg]:text-ink-faint',
        className,
      )}
      {...props}
    />
  )
}
