/*
 * Shows a round picture of a fixed size, with other content in its place while there is no loaded
 * image. Base UI's root tracks the loading state, so the image and the fallback must both be
 * inside `Avatar`.
 */
import { Avatar as BaseAvatar } from '@base-ui/react/avatar'
import type { Styled } from './as-child.ts'
import { cn } from './cn.ts'

/**
 * Each size also sets the text size, which the fallback inherits.
 */
const sizes = { default: 'size-8 text-label', sm: 'size-6 text-note', lg: 'size-10 text-ui' }

export function Avatar({
  size = 'default',
  className,
  ...props
}: Styled<BaseAvatar.Root.Props> & { size?: keyof typeof sizes }) {
  return (
    <BaseAvatar.Root
      data-slot="avatar"
      data-size={size}
      className={cn('flex shrink-0 overflow-hidden rounded-full bg-pen-wash select-none', sizes[size], className)}
      {...props}
    />
  )
}

export function AvatarImage({ className, ...props }: Styled<BaseAvatar.Image.Props>) {
  return <BaseAvatar.Image data-slot="avatar-image" className={cn('size-full object-cover', className)} {...props} />
}

export function AvatarFallback({ className, ...props }: Styled<BaseAvatar.Fallback.Props>) {
  return (
    <BaseAvatar.Fallback
      data-slot="avatar-fallback"
      className={cn('grid size-full place-items-center font-medium text-link', className)}
      {...props}
    />
  )
}
