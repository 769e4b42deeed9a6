/*
 * Provides the stacked, centered parts of a placeholder for missing content, and one ready-made
 * combination of them for things that can't be found. The parts share no state: each adds its
 * classes and a data-slot, then spreads the caller's props, which can therefore replace the
 * defaults.
 */
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/**
 * Shown in place of a list or page that is empty or was deleted: an illustration, a title, a sentence and at most one
 * button.
 */
export function Empty({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div data-slot="empty" className={cn('flex flex-col items-center px-6 py-4 text-center', className)} {...props} />
  )
}

export function EmptyHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="empty-header" className={cn('flex flex-col items-center', className)} {...props} />
}

/**
 * The keys of this object are also the allowed values of EmptyMedia's variant prop, so a new entry
 * here is enough to add a variant.
 */
const media = {
  illustration: '[&>img]:h-[132px] [&>img]:w-44',
  icon: 'grid size-11 place-items-center rounded-full bg-hover text-ink-soft [&_svg]:size-5',
}

export function EmptyMedia({
  variant = 'illustration',
  className,
  ...props
}: ComponentProps<'div'> & { variant?: keyof typeof media }) {
  return <div data-slot="empty-media" data-variant={variant} className={cn(media[variant], className)} {...props} />
}

export function EmptyTitle({ className, children, ...props }: ComponentProps<'h2'>) {
  return (
    <h2 data-slot="empty-title" className={cn('mt-3 font-book text-h3 text-ink', className)} {...props}>
      {children}
    </h2>
  )
}

export function EmptyDescription({ className, ...props }: ComponentProps<'p'>) {
  return (
    <p
      data-slot="empty-description"
      className={cn(
        'mt-1 max-w-72 text-balance text-ui text-ink-soft [&_a]:underline [&_a]:underline-offset-4',
        className,
      )}
      {...props}
    />
  )
}

export function EmptyAction({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="empty-action" className={cn('mt-4 flex gap-2', className)} {...props} />
}

/**
 * The empty alt text hides the picture from screen readers, since the title and description
 * already say everything. The image path is relative and so depends on the page's base URL.
 */
export function NotFoundState({ title, description }: { title: string; description: string }) {
  return (
    <Empty>
      <EmptyHeader>
        <EmptyMedia>
          <img src="./illustrations/page-eaten.svg" alt="" />
        </EmptyMedia>
        <EmptyTitle>{title}</EmptyTitle>
        <EmptyDescription>{description}</EmptyDescription>
      </EmptyHeader>
    </Empty>
  )
}
