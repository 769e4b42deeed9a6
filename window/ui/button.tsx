import { Button as BaseButton } from '@base-ui/react/button'
import { useRender } from '@base-ui/react/use-render'
import { type ComponentProps, isValidElement, type MouseEvent, type ReactElement } from 'react'
import { rendersButton, resolveAsChild, type WithAsChild } from './as-child.ts'
import { cn } from './cn.ts'

const baseClassName =
  'inline-flex shrink-0 items-center justify-center whitespace-nowrap font-medium transition-colors select-none disabled:pointer-events-none disabled:opacity-45 data-disabled:pointer-events-none data-disabled:opacity-45'

const variants = {
  default: 'bg-pen text-on-pen hover:bg-pen-hover active:bg-pen-hover',
  outline: 'border border-field text-ink hover:bg-hover active:bg-press',
  secondary: 'bg-hover text-ink hover:bg-press active:bg-press',
  ghost: 'text-ink-soft hover:bg-hover hover:text-ink active:bg-press',
  destructive: 'bg-danger text-on-danger hover:bg-danger-hover active:bg-danger-hover',
  link: 'rounded-mark text-link underline decoration-pen/35 underline-offset-4 hover:decoration-pen',
}

const sizes = {
  default: 'h-8 gap-1.5 rounded-control px-3 text-ui',
  xs: 'h-6 gap-1 rounded-control px-2 text-note',
  sm: 'h-7 gap-1.5 rounded-control px-2.5 text-label',
  lg: 'h-9 gap-2 rounded-control px-4 text-ui',
  xl: 'h-11 gap-2 rounded-control px-5 text-ui',
  icon: 'size-8 rounded-control',
  'icon-xs': 'size-6 rounded-control',
  'icon-sm': 'size-7 rounded-control',
  'icon-lg': 'size-9 rounded-control',
}

export type ButtonVariant = keyof typeof variants
export type ButtonSize = keyof typeof sizes

interface ButtonLook {
  variant?: ButtonVariant | undefined
  size?: ButtonSize | undefined
}

/** Returns the classes of a button. A `link` has the size of the text around it, unless `size` is given. */
export function buttonVariants({ variant = 'default', size, className }: ButtonLook & { className?: string } = {}) {
  const hasSizeOfText = variant === 'link' && !size
  return cn(baseClassName, variants[variant], !hasSizeOfText && sizes[size ?? 'default'], className)
}

export type ButtonProps = WithAsChild<BaseButton.Props> & ButtonLook

/**
 * A button that is disabled while its action is running keeps the keyboard focus. This component does that itself. With
 * Base UI's option for it, the button would block all keys, even the Escape that should close a dialog.
 */
export function Button({
  variant = 'default',
  size,
  disabled,
  focusableWhenDisabled = true,
  className,
  ...props
}: ButtonProps) {
  const { nativeButton, ...elementProps } = resolveAsChild(props)
  const lookProps = {
    'data-slot': 'button',
    'data-variant': variant,
    'data-size': size ?? 'default',
    className: buttonVariants({ variant, size, className }),
  }
  if (isLinkElement(elementProps.render)) {
    return <LinkButton {...lookProps} {...elementProps} render={elementProps.render} />
  }
  const disabledProps = focusableWhenDisabled ? disabledButFocusable : { disabled }
  return (
    <BaseButton
      {...lookProps}
      nativeButton={nativeButton ?? rendersButton(elementProps.render, 'link')}
      {...elementProps}
      {...(disabled && disabledProps)}
    />
  )
}

const disabledButFocusable = {
  'aria-disabled': true,
  'data-disabled': '',
  onClick: (event: MouseEvent) => event.preventDefault(), // otherwise, the click would submit a form
}

/**
 * Returns whether the element is a link. A link that looks like a button must stay a link for keyboards and screen
 * readers.
 */
function isLinkElement(element: unknown): element is ReactElement {
  if (!isValidElement<object>(element)) return false
  return element.type === 'a' || 'href' in element.props || 'to' in element.props
}

function LinkButton({ render, ref, ...props }: ComponentProps<'button'> & { render: ReactElement }) {
  return useRender({ render, ref, props })
}
